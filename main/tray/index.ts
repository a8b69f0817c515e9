export { serveTray } from './channels'
export { attachEditContextMenu } from './edit-menu'
export { servePopupMenu } from './popup-menu'
export { createTrayService } from './tray'
