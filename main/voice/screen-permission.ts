/*
 * Tells whether the client may capture the screen, and on macOS makes the system ask for that
 * permission. A request makes a tiny capture to trigger the question, waits for a limited time and
 * then reads the permission again. Requests that come meanwhile share the same wait. The handlers
 * offer this to the main window only.
 */
import type { DesktopCapturer, Shell, SystemPreferences } from 'electron'
import type { ScreenPermission } from '../../bridge'
import { refuse, type IpcRegistry } from '../ipc/registry'

const ASK_MS = 8_000
const SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'

interface Deps {
  platform: NodeJS.Platform
  systemPreferences: Pick<SystemPreferences, 'getMediaAccessStatus'>
  desktopCapturer: Pick<DesktopCapturer, 'getSources'>
  openExternal: Shell['openExternal']
}

export type ScreenAccess = ReturnType<typeof createScreenAccess>

/** On macOS, the user must allow a program to see other windows. The system asks at the program's first attempt. */
export function createScreenAccess({ platform, systemPreferences, desktopCapturer, openExternal }: Deps) {
  let asking: Promise<unknown> | null = null
  let hasAsked = false

  function readScreenPermission(): ScreenPermission {
    if (platform === 'win32') return 'granted'
    if (platform !== 'darwin') return 'unsupported'
    try {
      // Every other status, such as denied or not yet determined, counts as `required`, and so
      // does a failed query.
      return systemPreferences.getMediaAccessStatus('screen') === 'granted' ? 'granted' : 'required'
    } catch {
      return 'required'
    }
  }

  // The picture is thrown away, so one pixel is enough. A failure is swallowed because the answer
  // comes from reading the permission afterwards.
  const capture = () =>
    desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } }).catch(() => {})

  /** Lets the system ask for a missing permission. Unless `forced`, this happens only once in each run. */
  async function probeScreenPermission(forced: boolean): Promise<ScreenPermission> {
    // `forced` overrides `hasAsked` but not `asking`, so two captures aren't started within one
    // wait.
    if (readScreenPermission() === 'required' && !asking && (forced || !hasAsked)) {
      hasAsked = true
      // The capture may stay pending, so the wait ends after 8 seconds at the latest. `unref`
      // keeps this timer from holding the process open.
      const patience = new Promise((resolve) => setTimeout(resolve, ASK_MS).unref())
      asking = Promise.race([capture(), patience]).finally(() => (asking = null))
    }
    if (readScreenPermission() === 'required') await asking
    return readScreenPermission()
  }

  async function openScreenSettings() {
    if (platform === 'darwin') await openExternal(SETTINGS)
  }

  return { readScreenPermission, probeScreenPermission, openScreenSettings }
}

export function serveScreenPermission(registry: IpcRegistry, access: ScreenAccess) {
  registry.handle('voice-widget:screen-permission', {
    from: 'main-window',
    otherwise: () => refuse('没有屏幕权限查询权限'),
    run: access.readScreenPermission,
  })
  registry.handle('voice-widget:request-screen-permission', {
    from: 'main-window',
    otherwise: () => refuse('没有屏幕权限申请权限'),
    // Forced, so a page can ask again in the same run.
    run: () => access.probeScreenPermission(true),
  })
  registry.handle('voice-widget:open-screen-settings', {
    from: 'main-window',
    otherwise: () => refuse('没有系统设置访问权限'),
    run: access.openScreenSettings,
  })
}
