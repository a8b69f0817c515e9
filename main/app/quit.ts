import { app, BaseWindow, BrowserWindow, dialog } from 'electron'
import {
  flushFeedbackSpools,
  flushIncidentJournals,
  flushRepairReceipts,
  settleNetworkTests,
} from '../diagnostics'
import { findDeepLink } from '../links'
import type { Services } from './services'
import { sayGoodbye } from './shutdown'
import { createWayOut } from './way-out'

export type QuitPath = ReturnType<typeof installQuitPath>

const { platform } = process

/**
 * The next client gets this one's switches, but not its link or `--reset-window`, which have had their effect: those
 * come from the starts that found this client leaving.
 */
function successorArguments(late: string[]) {
  const own = process.argv.slice(1).filter((arg) => arg !== '--reset-window' && !findDeepLink([arg]))
  const link = findDeepLink(late)
  // On Windows the shell refuses to start when anything follows a link.
  return [...own, ...(late.includes('--reset-window') ? ['--reset-window'] : []), ...(link ? [link] : [])]
}

/** Ties the way out to the shell's events. */
export function installQuitPath({ windows, tray, preferences, caches, overlays, identity, seat }: Services) {
  let postponeInstall = () => {}

  function flush() {
    caches.flushChatCache()
    caches.flushPeopleCache()
    preferences.flushPreferences()
  }

  /** A slow platform makes the goodbye take seconds, in which nobody should go on using the client. */
  function withdraw() {
    windows.markQuitting()
    tray.destroyTray()
    for (const window of BrowserWindow.getAllWindows()) {
      // A full screen that is hidden stays behind as a black one on macOS.
      if (platform !== 'darwin' || !window.isFullScreen()) window.hide()
    }
  }

  const wayOut = createWayOut({
    quit: () => app.quit(),
    goodbye: (isSystemWaiting) =>
      sayGoodbye({
        platform,
        isSystemWaiting,
        withdraw,
        flush,
        releaseSeat: seat.releaseRoomSeat,
        release: [
          overlays.shutdown,
          settleNetworkTests,
          flushIncidentJournals,
          flushRepairReceipts,
          flushFeedbackSpools,
        ],
        reportExit: (limitMs) => identity.sendLifecycleReport('exit', limitMs),
        endOnlineSession: identity.endOnlineSession,
      }),
  })

  /** Windows tells only windows that it goes down. */
  function hearSessionEnd(window: BaseWindow) {
    // The process ends as soon as the handlers of session-end return: too late for the network.
    window.on('query-session-end', () => wayOut.leave('query'))
    window.on('session-end', flush)
  }

  app.on('before-quit', (event) => {
    if (!wayOut.isGoodbyeSaid()) event.preventDefault()
    wayOut.leave('quit')
  })
  app.on('will-quit', () => {
    // Once more: the pages live until the end of the goodbye, and what they saved after its flush would be lost.
    flush()
    if (!wayOut.mayInstall()) postponeInstall()
    const late = wayOut.successor()
    if (late) app.relaunch({ args: successorArguments(late) })
  })
  app.on('browser-window-created', (_event, window) => hearSessionEnd(window))
  app.on('window-all-closed', () => {
    // The client lives on in the tray, and Windows tells only windows of its shutdown: a hidden one listens for it.
    if (platform === 'win32' && tray.isTrayReady()) hearSessionEnd(new BaseWindow({ show: false }))
  })

  return {
    onSystemShutdown: () => wayOut.leave('shutdown'),
    /** True when the client is leaving, and has kept this start for the client after it. */
    deferStart: (args: string[] = []) => wayOut.deferStart(args),
    /** How to keep a downloaded update from being installed at this quit. */
    onInstallUnwanted: (postpone: () => void) => void (postponeInstall = postpone),
    prepareInstall: wayOut.leaveForUpdate,
    onInstallFailed(message: string) {
      wayOut.leave('restart')
      console.warn('[client] 安装程序未能启动', message)
      dialog.showErrorBox('更新安装失败', '安装程序未能启动，沃斯拉将以当前版本重新打开。')
    },
  }
}
