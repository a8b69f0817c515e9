/**
 * The room that the user is in, and its network. These steps enter a room, inside `beginJoinAttempt`: the join call,
 * `setActiveRoom`, `requestRoomLease`, then `enterReady` of `useOverlay`. From then on the lease is renewed until
 * `leave`, and a network that breaks down is restored, whatever page is open.
 */
export {
  applyActiveRoomPush,
  canEnterRoom,
  clearActiveRoom,
  isRoomGoneError,
  isSeatedHere,
  lostSeat,
  noteLostSeat,
  noteSeatHere,
  onActiveRoomRevoked,
  refreshActiveRoom,
  setActiveRoom,
  useActiveRoom,
} from './active-room'
export {
  beginJoinAttempt,
  cancelJoinAttempt,
  cancelledJoinRoomId,
  clearCancelledJoin,
  currentJoinAttempt,
  exitSettled,
  exitingRoom,
  isLeavingActiveRoom,
  joinCancelled,
  whileExiting,
  type JoinAttempt,
} from './join-attempt'
export { renewRoomLeaseNow } from './lease-renewal'
export { startLeaseWatch } from './lease-watch'
export { unstoppedRoomId } from './leave-network'
export {
  acceptPushedQuality,
  chooseQualityAnchor,
  findNetQualityRow,
  loadRoomNetQuality,
  startNetQualityLoop,
} from './net-quality'
export { setRoomQualitySample, startNetSampleLoop, type RoomQualitySample } from './net-sample'
export { flushNetTrace } from './net-traces'
export {
  applyHostRelayToggle,
  setRoomCustomArgs,
  setRoomForceRelay,
  setRoomLatencyFirst,
  setRoomTransportProto,
} from './network-choices'
export {
  networkCustomArgs,
  networkForceRelay,
  networkLatencyFirst,
  networkTransportProto,
} from './network-preferences'
export { useOverlay } from './overlay-client'
export { isRoomConnected, obstacleOf, publicOverlayState, waitsForUser } from './overlay-state'
export { effectiveForceRelay, markOverlayHost, requestRoomLease } from './overlay-target'
export { overlayPhaseText, rungLabel } from './overlay-text'
export {
  emptyPointsForm,
  loadPointsRange,
  parsePointsRange,
  pointsRangeForm,
  pointsRangeLabel,
  savePointsRange,
  type PointsForm,
} from './points-range'
export { startReconnection } from './reconnection'
export { applyRoomPush, patchRoomDetail } from './room-detail'
