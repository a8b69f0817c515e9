import type { Preferences } from '../../bridge'
import { isRecord } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import { readGivenAccount } from './read'
import type { PreferencesStore } from './store'

/** `changed` hears of every patch, so that windows outside the page follow what it changed. */
export function servePreferenceChannels(
  registry: IpcRegistry,
  preferences: PreferencesStore,
  changed: (patch: Partial<Preferences>, merged: Preferences) => void,
) {
  registry.handle('prefs:get', { from: 'main-frame', run: () => preferences.getPreferences() })
  registry.handle('prefs:set', {
    from: 'main-frame',
    read: (value) => {
      // These two change only by picking a game and by the launch switch.
      const { gamePaths: _paths, updateChannel: _channel, ...patch } = isRecord(value) ? value : {}
      // Refused whole: a list without the entry that can't be read would remove somebody's account.
      if (Array.isArray(patch.accounts))
        patch.accounts = patch.accounts.map((entry) => readGivenAccount(entry) ?? refuse('账号不合法'))
      return [patch]
    },
    run: ([patch]) => {
      const merged = preferences.savePreferences(patch)
      changed(patch, merged)
      return merged
    },
  })
}
