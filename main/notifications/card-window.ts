import type { BrowserWindow } from 'electron'
import { bridgeScript, pageFile } from '../runtime/paths'
import type { RuntimeProfile } from '../runtime/profile'
import { CARD_WIDTH } from './card-layout'

export const INITIAL_HEIGHT = 71

/** Creates the hidden window for one card. The window stays above all others and never takes the keyboard focus. */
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
    // On macOS, a full-screen game has its own desktop, and only windows of the type `panel` appear there.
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
  // Without `skipTransformProcessType` the Dock icon would blink each time a card is created.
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
