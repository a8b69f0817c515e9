import type { Shell, SystemPreferences } from 'electron'
import type { AppInfo, SocialNavigation } from '../../bridge'
import { isRecord } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import { isAllowedExternalUrl } from '../runtime/url-policy'

interface Deps {
  platform: NodeJS.Platform
  info: () => Promise<AppInfo>
  quit: () => void
  openExternal: Shell['openExternal']
  systemPreferences: Pick<SystemPreferences, 'getMediaAccessStatus' | 'askForMediaAccess'>
  openSocial: (navigation: SocialNavigation) => void
}

type Settings = Partial<Record<NodeJS.Platform, string>>
const microphoneSettings: Settings = {
  darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  win32: 'ms-settings:privacy-microphone',
}
const loginItemSettings: Settings = {
  darwin: 'x-apple.systempreferences:com.apple.LoginItems-Settings.extension',
}

/** Serves the page's requests to the application itself and to the operating system. */
export function serveAppChannels(registry: IpcRegistry, deps: Deps) {
  const { platform, openExternal, systemPreferences } = deps
  const openSettings = async (settings: Settings) => {
    const address = settings[platform]
    if (address) await openExternal(address)
  }

  registry.handle('app:info', { from: 'anyone', run: deps.info })
  registry.on('app:quit', { from: 'window', run: deps.quit })
  registry.handle('app:open-external', {
    from: 'anyone',
    read: (url) => (isAllowedExternalUrl(url) ? [url] : refuse('不允许打开该链接')),
    run: ([url]) => openExternal(url),
  })
  registry.handle('app:ask-microphone', {
    from: 'anyone',
    run: async () => {
      if (platform !== 'darwin' || systemPreferences.getMediaAccessStatus('microphone') === 'granted')
        return true
      try {
        return await systemPreferences.askForMediaAccess('microphone')
      } catch (error) {
        console.warn('[client] 申请麦克风权限失败', error)
        return false
      }
    },
  })
  registry.handle('app:open-microphone-settings', {
    from: 'anyone',
    run: () => openSettings(microphoneSettings),
  })
  registry.handle('app:open-background-service-settings', {
    from: 'anyone',
    run: () => openSettings(loginItemSettings),
  })
  registry.handle('social:open', {
    from: 'anyone',
    read: (navigation) => [isRecord(navigation) ? navigation : {}],
    run: ([navigation]) => deps.openSocial(navigation),
  })
}
