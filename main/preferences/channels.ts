import type { Preferences } from '../../bridge'
import { isRecord } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import { readGivenAccount } from './read'
import type { PreferencesStore } from './store'

/** `changed` is called after each change by the page, so that the other windows can follow it. */
export function servePreferenceChannels(
  registry: IpcRegistry,
  preferences: PreferencesStore,
  changed: (patch: Partial<Preferences>, merged: Preferences) => void,
) {
  registry.handle('prefs:get', { from: 'main-frame', run: () => preferences.getPreferences() })
  registry.handle('prefs:set', {
    from: 'main-frame',
    read: (value) => {
      // A page can't change these two. They are set by picking a game's program and by a switch at the client's start.
      const { gamePaths: _paths, updateChannel: _channel, ...patch } = isRecord(value) ? value : {}
      // One invalid entry refuses the whole list. If it were only left out, a saved account would be removed.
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
