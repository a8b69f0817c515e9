export const loadVoiceProcessor = () => import('./index')
