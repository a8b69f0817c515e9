import { app, BrowserWindow } from 'electron'
import { diagnosticToolkit } from '../diagnostics'
import type { Services } from './services'
import { createShutdown } from './shutdown'

/** Holds the first request to quit until the client has said goodbye. */
export function installQuitPath({ windows, tray, preferences, caches, overlays, identity, seat }: Services) {
  function flush() {
    caches.flushChatCache()
    caches.flushPeopleCache()
    preferences.flushPreferences()
  }
  const shutdown = createShutdown({
    platform: process.platform,
    markQuitting: windows.markQuitting,
    flush,
    release: [
      () => seat.releaseRoomSeat(),
      overlays.shutdown,
      diagnosticToolkit.flushIncidentJournals,
      diagnosticToolkit.flushRepairReceipts,
      diagnosticToolkit.flushFeedbackSpools,
    ],
    reportExit: (limitMs) => identity.sendLifecycleReport('exit', limitMs),
    endOnlineSession: identity.endOnlineSession,
  })

  app.on('before-quit', (event) => {
    tray.destroyTray()
    if (shutdown.isDone()) return
    event.preventDefault()
    void shutdown.run().then(() => app.quit())
    // A slow platform makes this take seconds, in which the user could enter a room that nobody would leave any more.
    // A full screen that is hidden stays behind as a black one on macOS.
    for (const window of BrowserWindow.getAllWindows()) if (!window.isFullScreen()) window.hide()
  })
  // The pages live until the end of the goodbye, and go on saving.
  app.on('will-quit', flush)

  return {
    prepareQuit: shutdown.run,
    /** After the goodbye the client is of no use, also if the system should think better of it. */
    onSystemShutdown: () => void shutdown.run().then(() => app.quit()),
  }
}
