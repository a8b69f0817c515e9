import type { BrowserWindow, Screen } from 'electron'

/** The shell's error code for a load that was aborted, for example by the next one. */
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

export interface WindowShell {
  BrowserWindow: typeof BrowserWindow
  screen: Pick<Screen, 'getDisplayMatching'>
}

/** Places a window over the main window, but inside the display: otherwise its title bar could be out of reach. */
function placeOver(main: BrowserWindow, { width, height }: ForeignWindowOptions, { screen }: WindowShell) {
  const below = main.getBounds()
  const { workArea: area } = screen.getDisplayMatching(below)
  const within = (at: number, from: number, room: number) =>
    Math.round(Math.max(from, Math.min(at, from + room)))
  return {
    x: within(below.x + (below.width - width) / 2, area.x, area.width - width),
    y: within(below.y + (below.height - height) / 2, area.y, area.height - height),
  }
}

/** A window for pages that aren't ours: no bridge, no permissions, and a title that they can't change. */
export function openForeignWindow(
  electron: WindowShell,
  main: BrowserWindow | null,
  options: ForeignWindowOptions,
): BrowserWindow {
  const { partition, ...frame } = options
  const window = new electron.BrowserWindow({
    ...frame,
    ...(main && placeOver(main, options, electron)),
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
  // Ignores a page that asks the user to stay. Its window must always close, for example after a sign-out.
  window.webContents.on('will-prevent-unload', (event) => event.preventDefault())
  return window
}

/** Waits for a window's first page. If the page redirects before it is complete, the load counts as successful. */
export async function loadFirstPage(window: BrowserWindow, url: string) {
  let isThere = false
  window.webContents.once('did-navigate', () => (isThere = true))
  try {
    await window.loadURL(url)
  } catch (error) {
    if (!isThere || (error as { errno?: number }).errno !== ABORTED) throw error
  }
}
