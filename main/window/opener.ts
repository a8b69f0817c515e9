import type { BrowserWindow } from 'electron'
import type { MainWindowService } from './main-window'

/** Whoever asks for the main window gets one, also when the last was closed and only the tray is left. */
export function createMainWindowOpener(windows: MainWindowService) {
  /** Null until windows may open: before that the session lacks its rules, and pages their channels. */
  let accompany: ((window: BrowserWindow) => void) | null = null

  function create(options?: { resetBounds: boolean }) {
    if (accompany && !windows.isQuitting()) accompany(windows.createMainWindow(options))
  }

  return {
    /** Opens the first window. `setup` gives it, and each later one, what lives and dies with a main window. */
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
