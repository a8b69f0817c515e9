import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync } from 'node:fs'
import path from 'node:path'
import type { Preferences } from '../../bridge'
import { normalizeNotificationPrefs } from '../../bridge/records/preferences'
import { isRecord, isText } from '../ipc/read'
import { writeFileAtomicSync } from '../system/write-json'
import type { Keychain } from './keychain'
import { appliedMigrations, migratePreferences } from './migrate'
import {
  isResumeHash,
  isUpdateChannel,
  readPlace,
  readPreferences,
  readVoiceWidgetPrefs,
  type Place,
  type WindowState,
} from './read'

const SAVE_DELAY = 1000

interface Deps {
  /** The user-data directory; asked at the first load, when the shell has settled it. */
  directory: () => string
  keychain: Keychain
  /** Called with the accounts that are still saved, whenever that list was set. */
  onAccountsSaved: (ids: number[]) => void
}

interface Held {
  preferences: Preferences
  onlineResume: Map<number, string>
  windowState: WindowState | null
  voiceWidgetPosition: Place | null
  appliedMigrations: string[]
}

export type PreferencesStore = ReturnType<typeof createPreferencesStore>

/**
 * The client's one preferences record. Loads on first use, which must come after the shell is ready: before that the
 * keychain answers "unavailable" and every sign-in would be dropped.
 */
export function createPreferencesStore({ directory, keychain, onAccountsSaved }: Deps) {
  let held: Held | null = null
  let saveTimer: NodeJS.Timeout | null = null
  const filePath = () => path.join(directory(), 'preferences.json')

  function readFile(): Record<string, unknown> {
    try {
      const file: unknown = JSON.parse(readFileSync(filePath(), 'utf8'))
      if (isRecord(file)) return file
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    }
    setAside()
    return {}
  }

  /** The next save would write defaults over a file that somebody may still want to repair. */
  function setAside() {
    // Without the parser's words: they quote the file, and an old one holds tokens in the open.
    console.warn('[preferences] 设置文件无法读取，已另存并恢复默认设置')
    try {
      renameSync(filePath(), path.join(directory(), 'preferences.unreadable.json'))
    } catch (error) {
      console.warn('[preferences] 无法另存损坏的设置文件', error)
    }
  }

  function load(): Held {
    if (held) return held
    const file = readFile()
    const migrated = migratePreferences(file)
    const accounts = Array.isArray(file.accounts) ? file.accounts.filter(isRecord) : []
    const hasPlainSecret =
      isText(file.token) || accounts.some(({ token, onlineOwner }) => isText(token) || isText(onlineOwner))
    const read = readPreferences(
      file,
      (sealed, plain) => keychain.open(sealed) ?? (isText(plain) ? plain : null),
    )
    held = { ...read, appliedMigrations: appliedMigrations(file) }
    if (!held.preferences.deviceId) savePreferences({ deviceId: randomUUID() })
    else if (migrated || (hasPlainSecret && keychain.available())) savePreferences({})
    return held
  }

  function toFile({ preferences, onlineResume, windowState, voiceWidgetPosition, appliedMigrations }: Held) {
    const { token, accounts, ...rest } = preferences
    const sealed = token && keychain.seal(token)
    if (token && !sealed) console.warn('[preferences] 系统钥匙串不可用，登录状态只在本次运行中保留')
    return {
      appliedPreferenceMigrations: appliedMigrations,
      notifications: rest.notifications,
      theme: rest.theme,
      hideToTray: rest.hideToTray,
      voiceWidget: rest.voiceWidget,
      trayHintShown: rest.trayHintShown,
      deviceId: rest.deviceId,
      updateChannel: rest.updateChannel,
      skippedVersion: rest.skippedVersion,
      gamePaths: rest.gamePaths,
      tokenEnc: sealed || null,
      token: null,
      window: windowState ?? undefined,
      voiceWidgetPosition: voiceWidgetPosition ?? undefined,
      accounts: accounts.map(({ token: accountToken, ...account }) => {
        const resume = onlineResume.get(account.id)
        return {
          ...account,
          tokenEnc: keychain.seal(accountToken) ?? undefined,
          onlineOwnerEnc: (resume && keychain.seal(resume)) ?? undefined,
        }
      }),
    }
  }

  function write(state: Held) {
    try {
      mkdirSync(directory(), { recursive: true })
      writeFileAtomicSync(filePath(), `${JSON.stringify(toFile(state), null, 2)}\n`)
    } catch (error) {
      console.warn('[preferences] 保存设置失败', error)
    }
  }

  function savePreferences(patch: Partial<Preferences>): Preferences {
    const state = load()
    // The page's patches may hold a member without a value, which means as much as none.
    const given = Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined))
    if (!Array.isArray(given.accounts)) delete given.accounts
    const merged = { ...state.preferences, ...given }
    merged.notifications = normalizeNotificationPrefs(merged.notifications)
    merged.voiceWidget = readVoiceWidgetPrefs(merged.voiceWidget)
    state.preferences = merged
    const ids = merged.accounts.map(({ id }) => id)
    if (given.accounts) onAccountsSaved(ids)
    for (const id of state.onlineResume.keys()) if (!ids.includes(id)) state.onlineResume.delete(id)
    write(state)
    return merged
  }

  // The first change starts the timer and later ones ride along, so that a long drag is written once a second.
  function saveSoon() {
    saveTimer ??= setTimeout(() => {
      saveTimer = null
      savePreferences({})
    }, SAVE_DELAY)
    saveTimer.unref()
  }

  return {
    getPreferences: () => load().preferences,
    savePreferences,

    /** The current token, empty when there is none, and those of the saved accounts: what no report may carry. */
    accountTokens(): string[] {
      const { token, accounts } = load().preferences
      return [token ?? '', ...accounts.map((account) => account.token)]
    },

    flushPreferences() {
      if (!saveTimer) return
      clearTimeout(saveTimer)
      saveTimer = null
      savePreferences({})
    },

    getWindowState: () => load().windowState,
    setWindowState(next: WindowState | null) {
      const state = load()
      if (JSON.stringify(next) === JSON.stringify(state.windowState)) return
      state.windowState = next
      saveSoon()
    },

    getVoiceWidgetPosition: () => load().voiceWidgetPosition,
    setVoiceWidgetPosition(value: Place | null) {
      const state = load()
      const next = readPlace(value)
      if (next?.x === state.voiceWidgetPosition?.x && next?.y === state.voiceWidgetPosition?.y) return
      state.voiceWidgetPosition = next
      saveSoon()
    },

    readOnlineResume: (accountId: number) => load().onlineResume.get(accountId) ?? null,
    setOnlineResume(accountId: number, hash: string) {
      const { onlineResume, preferences } = load()
      if (!isResumeHash(hash) || onlineResume.get(accountId) === hash) return
      if (!preferences.accounts.some(({ id }) => id === accountId)) return
      onlineResume.set(accountId, hash)
      savePreferences({})
    },

    /** A channel named on the command line or in the environment is kept for later starts. */
    applyUpdateChannelSwitch(args: string[], env: NodeJS.ProcessEnv) {
      const prefix = '--update-channel='
      const given =
        args.find((arg) => arg.startsWith(prefix))?.slice(prefix.length) ?? env.VSL_UPDATE_CHANNEL ?? ''
      const channel = given.trim().toLowerCase()
      if (!isUpdateChannel(channel) || channel === load().preferences.updateChannel) return
      savePreferences({ updateChannel: channel })
      console.log(`[client] update channel set to ${channel}`)
    },
  }
}
