import type { BrowserWindow } from 'electron'
import { bridgeScript, pageFile } from '../runtime/paths'
import type { RuntimeProfile } from '../runtime/profile'
import { CARD_WIDTH } from './card-layout'

export const INITIAL_HEIGHT = 71

/** A hidden window for one card: above everything, and never in the way of what the user types elsewhere. */
export function createCardWindow(Window: typeof BrowserWindow, platform: NodeJS.Platform): BrowserWindow {
  const window = new Window({
    width: CARD_WIDTH,
    height: INITIAL_HEIGHT,
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: '#00000000',
    hasShadow: true,
    resizable: false,
    movable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    focusable: false,
    acceptFirstMouse: true,
    alwaysOnTop: true,
    skipTaskbar: true,
    autoHideMenuBar: true,
    // Other windows of macOS stay behind a full-screen program.
    ...(platform === 'darwin' && { type: 'panel' }),
    webPreferences: {
      preload: bridgeScript('notification-card'),
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
      backgroundThrottling: false,
    },
  })
  // Without the second option the Dock icon would blink at every card.
  if (platform === 'darwin')
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true })
  const { webContents } = window
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  webContents.on('will-navigate', (event) => event.preventDefault())
  webContents.on('will-redirect', (event) => event.preventDefault())
  return window
}

export async function loadCardPage(window: BrowserWindow, { rendererUrl }: RuntimeProfile) {
  const page = 'notification-card.html'
  if (rendererUrl) await window.loadURL(new URL(page, rendererUrl).href)
  else await window.loadFile(pageFile(page))
}
