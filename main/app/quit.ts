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
 * Returns the arguments for the client that follows this one. They are those of this client, without its link and
 * `--reset-window`, which have had their effect. `late`, the arguments of starts during the quit, may contain new ones.
 */
function successorArguments(late: string[]) {
  const own = process.argv.slice(1).filter((arg) => arg !== '--reset-window' && !findDeepLink([arg]))
  const link = findDeepLink(late)
  // The link must be last: on Windows, the shell refuses to start if another argument follows a link.
  return [...own, ...(late.includes('--reset-window') ? ['--reset-window'] : []), ...(link ? [link] : [])]
}

/** Lets `createWayOut` decide what happens when the user quits or the system shuts down. */
export function installQuitPath({ windows, tray, preferences, caches, overlays, identity, seat }: Services) {
  let postponeInstall = () => {}

  function flush() {
    caches.flushChatCache()
    caches.flushPeopleCache()
    preferences.flushPreferences()
  }

  /** Hides the client. On a slow platform the goodbye takes seconds, and the user must not use the client meanwhile. */
  function withdraw() {
    windows.markQuitting()
    tray.destroyTray()
    for (const window of BrowserWindow.getAllWindows()) {
      // On macOS, hiding a full-screen window would leave a black screen.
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

  /** Listens for the shutdown of Windows. The system reports it only to windows. */
  function hearSessionEnd(window: BaseWindow) {
    // The goodbye can't wait for `session-end`: the process ends as soon as the handlers of that event return.
    window.on('query-session-end', () => wayOut.leave('query'))
    window.on('session-end', flush)
  }

  app.on('before-quit', (event) => {
    if (!wayOut.isGoodbyeSaid()) event.preventDefault()
    wayOut.leave('quit')
  })
  app.on('will-quit', () => {
    // The goodbye has already saved everything, but the pages were still running and may have saved more since then.
    flush()
    if (!wayOut.mayInstall()) postponeInstall()
    const late = wayOut.successor()
    if (late) app.relaunch({ args: successorArguments(late) })
  })
  app.on('browser-window-created', (_event, window) => hearSessionEnd(window))
  app.on('window-all-closed', () => {
    // The client stays in the tray without a window. This hidden one is needed to hear of a shutdown of Windows.
    if (platform === 'win32' && tray.isTrayReady()) hearSessionEnd(new BaseWindow({ show: false }))
  })

  return {
    onSystemShutdown: () => wayOut.leave('shutdown'),
    /** Called at another start of the client. If it is quitting, keeps `args` for the next client and returns true. */
    deferStart: (args: string[] = []) => wayOut.deferStart(args),
    /** Sets the function that prevents the installation of a downloaded update at this quit. */
    onInstallUnwanted: (postpone: () => void) => void (postponeInstall = postpone),
    prepareInstall: wayOut.leaveForUpdate,
    onInstallFailed(message: string) {
      wayOut.leave('restart')
      console.warn('[client] 安装程序未能启动', message)
      dialog.showErrorBox('更新安装失败', '安装程序未能启动，沃斯拉将以当前版本重新打开。')
    },
  }
}
