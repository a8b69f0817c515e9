export { createHelperService } from './setup'
export type { HelperManager } from './manager'
