export { diagnosticsVisible } from './diagnostics-mode'

export const SupportView = () => import('./SupportView.vue')
