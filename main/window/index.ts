export { serveWindowChannels } from './channels'
export { createMainWindowService } from './main-window'
export { createMainWindowOpener } from './opener'
