export { registerImageIpc } from './channels'
export { fetchPicture } from './fetch-picture'
export { createImageOperations } from './operations'
