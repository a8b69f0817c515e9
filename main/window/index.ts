export { createMainWindowService, type MainWindowService } from './main-window'
