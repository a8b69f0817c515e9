import { app, BrowserWindow, dialog } from 'electron'
import { diagnosticToolkit } from '../diagnostics'
import { findDeepLink } from '../links'
import type { Services } from './services'
import { sayGoodbye } from './shutdown'
import { createWayOut } from './way-out'

export type QuitPath = ReturnType<typeof installQuitPath>

/** An argument that asks for something once, as opposed to one that says how the client runs. */
const isRequest = (arg: string) => arg === '--reset-window' || Boolean(findDeepLink([arg]))

/** Ties the way out to the shell's events. */
export function installQuitPath({ windows, tray, preferences, caches, overlays, identity, seat }: Services) {
  let beforeRestart = () => {}

  function flush() {
    caches.flushChatCache()
    caches.flushPeopleCache()
    preferences.flushPreferences()
  }

  /** A slow platform makes the goodbye take seconds, in which nobody should go on using the client. */
  function withdraw() {
    windows.markQuitting()
    tray.destroyTray()
    // A full screen that is hidden stays behind as a black one on macOS.
    for (const window of BrowserWindow.getAllWindows()) if (!window.isFullScreen()) window.hide()
  }

  const wayOut = createWayOut({
    quit: () => app.quit(),
    goodbye: () =>
      sayGoodbye({
        platform: process.platform,
        markQuitting: withdraw,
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
      }),
  })

  app.on('before-quit', (event) => {
    if (!wayOut.isGoodbyeSaid()) event.preventDefault()
    wayOut.leave('quit')
  })
  app.on('will-quit', () => {
    // The pages live until the end of the goodbye, and go on saving.
    flush()
    const requests = wayOut.successor()
    if (!requests) return
    beforeRestart()
    app.relaunch({ args: [...process.argv.slice(1).filter((arg) => !isRequest(arg)), ...requests] })
  })
  app.on('browser-window-created', (_event, window) => {
    // Windows ends the process as soon as the handlers of session-end return: too late for the network.
    window.on('query-session-end', () => wayOut.leave('query'))
    window.on('session-end', flush)
  })

  return {
    onSystemShutdown: () => wayOut.leave('shutdown'),
    /** True when the client is leaving, and has kept this start for the client after it. */
    deferStart: (args: string[] = []) => wayOut.deferStart(args.filter(isRequest)),
    beforeRestart: (step: () => void) => void (beforeRestart = step),
    prepareInstall: wayOut.leaveForUpdate,
    onInstallFailed(message: string) {
      wayOut.leave('restart')
      dialog.showErrorBox('更新安装失败', `安装程序未能启动，沃斯拉将以当前版本重新打开。\n${message}`)
    },
  }
}
