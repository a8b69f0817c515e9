export {
  applyActiveRoomPush,
  isRoomGoneError,
  onActiveRoomRevoked,
  refreshActiveRoom,
  useActiveRoom,
} from './active-room'
export * from './later'
export { acceptPushedQuality, startNetQualityLoop } from './net-quality'
export { startNetSampleLoop } from './net-sample'
export { publicOverlayState, useOverlay } from './overlay-client'
export { overlayPhaseText, rungLabel } from './overlay-text'
