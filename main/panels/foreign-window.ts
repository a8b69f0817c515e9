import type { BrowserWindow } from 'electron'

/** The shell's number for a load that something else ended. */
export const ABORTED = -3

export interface ForeignWindowOptions {
  title: string
  width: number
  height: number
  minWidth: number
  minHeight: number
  /** Where its cookies and storage are kept, apart from the client's own. */
  partition: string
}

/** A window for pages that aren't ours: no bridge, no permissions, and a title that they can't change. */
export function openForeignWindow(
  Window: typeof BrowserWindow,
  main: BrowserWindow | null,
  { partition, ...frame }: ForeignWindowOptions,
): BrowserWindow {
  const below = main?.getBounds()
  const window = new Window({
    ...frame,
    ...(below && {
      x: Math.round(below.x + (below.width - frame.width) / 2),
      y: Math.round(below.y + (below.height - frame.height) / 2),
    }),
    autoHideMenuBar: true,
    backgroundColor: '#ffffff',
    webPreferences: {
      partition,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
    },
  })
  const { session } = window.webContents
  session.setPermissionRequestHandler((_contents, _permission, answer) => answer(false))
  session.setPermissionCheckHandler(() => false)
  window.on('page-title-updated', (event) => event.preventDefault())
  // A page that wants to keep its visitor would hold the window open without a word, even after signing out.
  window.webContents.on('will-prevent-unload', (event) => event.preventDefault())
  return window
}

/** Waits for a window's first page. One that is there and sends its visitor on at once has not failed. */
export async function loadFirstPage(window: BrowserWindow, url: string) {
  let isThere = false
  window.webContents.once('did-navigate', () => (isThere = true))
  try {
    await window.loadURL(url)
  } catch (error) {
    if (!isThere || (error as { errno?: number }).errno !== ABORTED) throw error
  }
}
