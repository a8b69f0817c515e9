import { EventEmitter } from 'node:events'
import type { NativeTheme, PowerMonitor, Shell, SystemPreferences } from 'electron'
import { complete } from './missing'
import { record } from './record'
import { tell } from './settings'

/** Records links and files instead of opening them in other programs. */
export const shell = complete('shell', {
  async openExternal(url: string) {
    record.opened.push(url)
    tell(`Opened outside: ${url}`)
  },
  async openPath(path: string) {
    record.opened.push(path)
    tell(`Opened outside: ${path}`)
    return ''
  },
  showItemInFolder(path: string) {
    record.opened.push(path)
    tell(`Shown in its folder: ${path}`)
  },
  beep() {},
} satisfies Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder' | 'beep'>)

class PowerMonitorStandIn
  extends EventEmitter
  implements Pick<PowerMonitor, 'getSystemIdleTime' | 'getSystemIdleState'>
{
  getSystemIdleTime() {
    return record.idleSeconds
  }
  getSystemIdleState(threshold: number) {
    return record.idleSeconds >= threshold ? ('idle' as const) : ('active' as const)
  }
}

export const powerMonitor = complete('powerMonitor', new PowerMonitorStandIn())

class SystemPreferencesStandIn
  extends EventEmitter
  implements Pick<SystemPreferences, 'getMediaAccessStatus' | 'askForMediaAccess'>
{
  getMediaAccessStatus(type: 'microphone' | 'camera' | 'screen') {
    return record.mediaAccess[type]
  }
  async askForMediaAccess(type: 'microphone' | 'camera') {
    return record.mediaAccess[type] === 'granted'
  }
}

export const systemPreferences = complete('systemPreferences', new SystemPreferencesStandIn())

class NativeThemeStandIn
  extends EventEmitter
  implements Pick<NativeTheme, 'themeSource' | 'shouldUseDarkColors'>
{
  themeSource: 'system' | 'light' | 'dark' = 'system'
  get shouldUseDarkColors() {
    return this.themeSource === 'dark'
  }
}

export const nativeTheme = complete('nativeTheme', new NativeThemeStandIn())

/** On Windows, the updater only uses its events. On macOS it would install updates, which the stand-in can't do. */
export const autoUpdater = complete('autoUpdater', new EventEmitter())
