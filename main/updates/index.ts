export { createUpdater } from './updater'
export { serveUpdates } from './channels'
export { loadUpdaterLibrary } from './library'
