export { serveErrorReports } from './channel'
export { createMainErrors, type MainErrors } from './main-reporter'
export { installProcessErrorHandlers } from './process-hooks'
