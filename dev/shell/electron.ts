// Replaces the desktop shell's module on machines without its binary. The import alone starts nothing: the browser that
// shows the windows starts when the application takes its lock, is ready or opens a window.
export { app } from './app'
export { BaseWindow } from './base-window'
export { BrowserWindow } from './browser-window'
export { clipboard, ClipboardItem } from './clipboard'
export { desktopCapturer } from './desktop-capturer'
export { dialog } from './dialog'
export { ipcMain } from './ipc-main'
export { Menu, MenuItem } from './menu'
export { nativeImage } from './native-image'
export { net } from './net'
export { Notification } from './notification'
export { safeStorage } from './safe-storage'
export { screen } from './screen'
export { session } from './session'
export { autoUpdater, nativeTheme, powerMonitor, shell, systemPreferences } from './system'
export { Tray } from './tray'
export { webContents } from './web-contents'

import { session } from './session'
export const protocol = session.defaultSession.protocol
