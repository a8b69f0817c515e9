export { serveTray } from './channels'
export { attachEditContextMenu } from './edit-menu'
export { registerPopupMenuIpc } from './popup-menu'
export { createTrayService } from './tray'
