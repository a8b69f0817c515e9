export { createVoiceWidget, registerVoiceKeyHandlers, serveVoiceWidget } from './later'
export { serveScreenPermission } from './screen-permission'
