export { createHelperService } from './setup'
export type { HelperService } from './setup'
export type { HelperManager } from './manager'
export type { OverlayHost } from './overlay-host'
