import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { Preferences } from '../../bridge'
import { normalizeNotificationPrefs } from '../../bridge/records/preferences'
import { isRecord, isText } from '../ipc/read'
import { PATIENT, type Patience } from '../system/locked-files'
import { createSaver } from '../system/saver'
import { readPreferencesFile } from './file'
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
import { createSealedSecrets } from './sealed-secrets'

const SAVE_DELAY = 1000

interface Deps {
  /** Returns the user-data directory. Called at the first load, when the shell has set the directory. */
  directory: () => string
  keychain: Keychain
  /** Called with the ids of all saved accounts, whenever the list was set. */
  onAccountsSaved: (ids: number[]) => void
}

/** The settings that the file holds unsealed. With this type, `toFile` doesn't compile if it forgets one of them. */
type PlainSettings = Omit<Preferences, 'token' | 'accounts'>

interface Held {
  preferences: Preferences
  onlineResume: Map<number, string>
  windowState: WindowState | null
  voiceWidgetPosition: Place | null
  appliedMigrations: string[]
}

function hasPlainSecret(file: Record<string, unknown>) {
  const accounts = Array.isArray(file.accounts) ? file.accounts.filter(isRecord) : []
  return isText(file.token) || accounts.some(({ token, onlineOwner }) => isText(token) || isText(onlineOwner))
}

export type PreferencesStore = ReturnType<typeof createPreferencesStore>

/**
 * The client's one preferences record. Loads on first use, which must come after the shell is ready: before that the
 * keychain answers "unavailable" and no sign-in could be opened.
 */
export function createPreferencesStore({ directory, keychain, onAccountsSaved }: Deps) {
  let held: Held | null = null
  /** Null if the file could be read. Otherwise the client has begun with defaults, and these are the changes since. */
  let changesSinceUnread: Partial<Preferences> | null = null
  const secrets = createSealedSecrets(keychain)
  const filePath = () => path.join(directory(), 'preferences.json')
  const saver = createSaver({
    file: filePath,
    text: fileText,
    delay: SAVE_DELAY,
    failure: '[preferences] 保存设置失败',
  })

  function fromFile(file: Record<string, unknown>): Held {
    secrets.takeFrom(file)
    const read = readPreferences(
      file,
      (sealed, plain) => keychain.open(sealed) ?? (isText(plain) ? plain : null),
    )
    return { ...read, appliedMigrations: appliedMigrations(file) }
  }

  function load(): Held {
    if (held) return held
    let file: Record<string, unknown> = {}
    try {
      file = readPreferencesFile(filePath(), PATIENT)
    } catch (error) {
      console.warn('[preferences] 设置文件暂时无法读取，先使用默认设置', error)
      changesSinceUnread = {}
    }
    const migrated = migratePreferences(file)
    held = fromFile(file)
    const isNew = !held.preferences.deviceId
    if (isNew) held.preferences.deviceId = randomUUID()
    if (isNew || migrated || (hasPlainSecret(file) && keychain.available())) saver.saveNow()
    return held
  }

  /** Adds the changes of this run to a file that couldn't be read at the start. Throws if it still can't be read. */
  function catchUp(state: Held, changes: Partial<Preferences>, patience: Patience) {
    const file = readPreferencesFile(filePath(), patience)
    migratePreferences(file)
    const stored = fromFile(file)
    // The page keeps its own sign-in state. The file's accounts aren't lost: the page gets them at the next start.
    const { token, accounts, deviceId } = state.preferences
    state.preferences = {
      ...stored.preferences,
      ...changes,
      token,
      accounts,
      deviceId: stored.preferences.deviceId || deviceId,
      gamePaths: { ...stored.preferences.gamePaths, ...changes.gamePaths },
    }
    state.windowState ??= stored.windowState
    state.voiceWidgetPosition ??= stored.voiceWidgetPosition
    state.appliedMigrations = stored.appliedMigrations
    changesSinceUnread = null
  }

  function toFile({ preferences, onlineResume, windowState, voiceWidgetPosition, appliedMigrations }: Held) {
    const { tokenEnc, accounts } = secrets.sealAll(preferences, onlineResume)
    // Copied one by one, because a page's patch may contain unknown fields, and because secrets must not be copied.
    const settings: PlainSettings = {
      notifications: preferences.notifications,
      theme: preferences.theme,
      hideToTray: preferences.hideToTray,
      voiceWidget: preferences.voiceWidget,
      trayHintShown: preferences.trayHintShown,
      deviceId: preferences.deviceId,
      updateChannel: preferences.updateChannel,
      skippedVersion: preferences.skippedVersion,
      gamePaths: preferences.gamePaths,
    }
    return {
      appliedPreferenceMigrations: appliedMigrations,
      ...settings,
      tokenEnc,
      token: null,
      window: windowState ?? undefined,
      voiceWidgetPosition: voiceWidgetPosition ?? undefined,
      accounts,
    }
  }

  function fileText(patience: Patience) {
    const state = load()
    if (changesSinceUnread) catchUp(state, changesSinceUnread, patience)
    return `${JSON.stringify(toFile(state), null, 2)}\n`
  }

  function dropAccountsBut(state: Held, ids: number[]) {
    for (const { id } of state.preferences.accounts) {
      if (ids.includes(id)) continue
      state.onlineResume.delete(id)
      secrets.forgetAccount(id)
    }
    // If the file hasn't been read yet, its accounts are unknown, and their caches must not be removed.
    if (!changesSinceUnread) onAccountsSaved([...new Set([...ids, ...secrets.accountIds()])])
  }

  function savePreferences(patch: Partial<Preferences>): Preferences {
    const state = load()
    // In the page's patches, a field that is undefined means the same as a missing one.
    const given: Partial<Preferences> = Object.fromEntries(
      Object.entries(patch).filter(([, value]) => value !== undefined),
    )
    if (!Array.isArray(given.accounts)) delete given.accounts
    if ('notifications' in given) given.notifications = normalizeNotificationPrefs(given.notifications)
    if ('voiceWidget' in given) given.voiceWidget = readVoiceWidgetPrefs(given.voiceWidget)

    const ids = given.accounts?.map(({ id }) => id)
    if (ids) dropAccountsBut(state, ids)
    // Null also removes the token in the file. The file may still hold one that the keychain couldn't open.
    if ('token' in given && (!given.token || given.token !== state.preferences.token)) secrets.forgetToken()
    if (changesSinceUnread) Object.assign(changesSinceUnread, given)
    state.preferences = { ...state.preferences, ...given }
    saver.saveNow()
    return state.preferences
  }

  return {
    getPreferences: () => load().preferences,
    savePreferences,

    /** Returns the current token, or an empty text, and those of all saved accounts. No report may contain them. */
    accountTokens(): string[] {
      const { token, accounts } = load().preferences
      return [token ?? '', ...accounts.map((account) => account.token)]
    },

    /** Starts to write unsaved changes now, and doesn't wait for the end. */
    savePending: saver.savePending,

    /** Called at quit. Writes all unsaved changes before it returns. */
    flushPreferences() {
      // The keychain refused at the last save, so the file may hold a revoked token. This tries to save the new one.
      if (secrets.wasRefused()) saver.saveSoon()
      saver.flushPatiently()
    },

    getWindowState: () => load().windowState,
    setWindowState(next: WindowState | null) {
      const state = load()
      if (JSON.stringify(next) === JSON.stringify(state.windowState)) return
      state.windowState = next
      saver.saveSoon()
    },

    getVoiceWidgetPosition: () => load().voiceWidgetPosition,
    setVoiceWidgetPosition(value: Place | null) {
      const state = load()
      const next = readPlace(value)
      if (next?.x === state.voiceWidgetPosition?.x && next?.y === state.voiceWidgetPosition?.y) return
      state.voiceWidgetPosition = next
      saver.saveSoon()
    },

    readOnlineResume: (accountId: number) => load().onlineResume.get(accountId) ?? null,
    setOnlineResume(accountId: number, hash: string) {
      const { onlineResume, preferences } = load()
      if (!isResumeHash(hash) || onlineResume.get(accountId) === hash) return
      if (!preferences.accounts.some(({ id }) => id === accountId)) return
      onlineResume.set(accountId, hash)
      saver.saveNow()
    },

    /** Stores the update channel that the command line or the environment names, so that later starts use it, too. */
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
