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

/** macOS shows other windows' contents only to programs that the user has let; asking means trying once. */
export function serveScreenPermission(registry: IpcRegistry, deps: Deps) {
  const { platform, systemPreferences, desktopCapturer } = deps
  let asking: Promise<unknown> | null = null

  function screenPermissionState(): ScreenPermission {
    if (platform === 'win32') return 'granted'
    if (platform !== 'darwin') return 'unsupported'
    return systemPreferences.getMediaAccessStatus('screen') === 'granted' ? 'granted' : 'required'
  }

  async function probeScreenPermission(): Promise<ScreenPermission> {
    if (screenPermissionState() !== 'required') return screenPermissionState()
    const capture = () =>
      desktopCapturer
        .getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } })
        .catch(() => {})
    asking ??= Promise.race([
      capture(),
      new Promise((resolve) => setTimeout(resolve, ASK_MS).unref()),
    ]).finally(() => (asking = null))
    await asking
    return screenPermissionState()
  }

  registry.handle('voice-widget:screen-permission', {
    from: 'main-window',
    otherwise: () => refuse('没有屏幕权限查询权限'),
    run: screenPermissionState,
  })
  registry.handle('voice-widget:request-screen-permission', {
    from: 'main-window',
    otherwise: () => refuse('没有屏幕权限申请权限'),
    run: probeScreenPermission,
  })
  registry.handle('voice-widget:open-screen-settings', {
    from: 'main-window',
    otherwise: () => refuse('没有系统设置访问权限'),
    run: async () => {
      if (platform === 'darwin') await deps.openExternal(SETTINGS)
    },
  })
}
