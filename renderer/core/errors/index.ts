export { addBreadcrumb } from './breadcrumbs'
export { installErrorHooks } from './events'
export { captureException } from './report'
export { viewErrorHandler } from './view-errors'
