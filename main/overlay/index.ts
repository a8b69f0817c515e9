export { createOverlays } from './create'
export { overlayInfo } from './overlay-info'
export type { RoomNetwork } from './controller'
export type { OverlayHistorySnapshot } from './history/history-records'
