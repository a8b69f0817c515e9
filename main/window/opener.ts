import type { BrowserWindow } from 'electron'
import type { MainWindowService } from './main-window'

/** Opens the main window. If the last one was closed and only the tray is left, creates a new one. */
export function createMainWindowOpener(windows: MainWindowService) {
  /** Called with each new main window. Null until windows may open: they need the session's rules and the channels. */
  let accompany: ((window: BrowserWindow) => void) | null = null

  function create(options?: { resetBounds: boolean }) {
    if (accompany && !windows.isQuitting()) accompany(windows.createMainWindow(options))
  }

  return {
    /** Opens the first window. `setup` is called with each main window, and creates what lives only as long as it. */
    start(setup: (window: BrowserWindow) => void, options: { resetBounds: boolean }) {
      accompany = setup
      create(options)
    },
    isStarted: () => accompany !== null,
    openMainWindow: async (options?: { resetBounds: boolean }) =>
      windows.getMainWindow() ? windows.showMainWindow() : create(options),
    openSocial: async () => (windows.getMainWindow() ? windows.openSocial() : create()),
  }
}
