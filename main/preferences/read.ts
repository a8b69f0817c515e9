/*
 * Turns untyped, possibly damaged data into typed preference records without throwing on a field
 * of the wrong kind. `readPreferences` passes the file's fields to small readers, each of which
 * falls back to a default, an empty value or null, so that one bad field doesn't cost the others.
 * Secrets go through the `SecretReader` that the caller supplies, which keeps the keychain out of
 * this code. The readers hold no state, and the store also uses some of them to check values that
 * are set while the client runs.
 */
import type { Preferences, SavedAccount, Theme, VoiceWidgetPrefs } from '../../bridge'
import { normalizeNotificationPrefs } from '../../bridge/records/preferences'
import { isRecord, isText } from '../ipc/read'

export interface WindowState {
  /** The place that the window has when it is neither maximised nor minimised. */
  bounds: { x: number; y: number; width: number; height: number }
  maximized: boolean
}

export interface Place {
  x: number
  y: number
}

const oneOf = <T extends string>(value: unknown, allowed: readonly T[], otherwise: T): T =>
  allowed.includes(value as T) ? (value as T) : otherwise

/**
 * Only a literal `true` turns a flag on: 1 or 'true' gives false. A missing flag becomes false
 * too, so a caller that changes one flag must pass the others as well.
 */
export function readVoiceWidgetPrefs(value: unknown): VoiceWidgetPrefs {
  const { enabled, hideWhenSilent, clickThrough, transparent } = isRecord(value) ? value : {}
  return {
    enabled: enabled === true,
    hideWhenSilent: hideWhenSilent === true,
    clickThrough: clickThrough === true,
    transparent: transparent === true,
  }
}

/**
 * Accepts 2 to 32 characters, starting with a lower-case letter. Upper case and surrounding spaces
 * fail, so callers have to normalise typed input first.
 */
export const isUpdateChannel = (value: unknown): value is string =>
  isText(value) && /^[a-z][a-z0-9-]{1,31}$/.test(value)

export const isResumeHash = (value: unknown): value is string => isText(value) && /^[a-f0-9]{64}$/.test(value)

export function readWindowState(value: unknown): WindowState | null {
  if (!isRecord(value) || !isRecord(value.bounds)) return null
  const { x, y, width, height } = value.bounds as WindowState['bounds']
  // The cast above checks nothing; this line does. `Number.isFinite` doesn't convert, so a missing
  // side, '800' or NaN rejects the whole state. Negative x and y are valid.
  if (![x, y, width, height].every(Number.isFinite) || width <= 0 || height <= 0) return null
  const { round } = Math
  const bounds = { x: round(x), y: round(y), width: round(width), height: round(height) }
  return { bounds, maximized: value.maximized === true }
}

export function readPlace(value: unknown): Place | null {
  if (!isRecord(value) || typeof value.x !== 'number' || typeof value.y !== 'number') return null
  const place = { x: Math.round(value.x), y: Math.round(value.y) }
  // Also rejects NaN and Infinity, which pass the `typeof` test and survive rounding.
  return Number.isSafeInteger(place.x) && Number.isSafeInteger(place.y) ? place : null
}

function readGamePaths(value: unknown): Record<string, string> {
  if (!isRecord(value)) return {}
  return Object.fromEntries(
    Object.entries(value).filter(
      (entry): entry is [string, string] => entry[0] !== '' && isText(entry[1]) && entry[1] !== '',
    ),
  )
}

/** Reads a stored secret: the sealed form if it can be opened, else the plain form that old versions have written. */
type SecretReader = (sealed: unknown, plain: unknown) => string | null

/** Reads an account's profile. A missing name or picture must not cost the user the sign-in. Null without an id. */
export function readProfile({ id, nickname, avatar_url }: Record<string, unknown>) {
  // An id of '42' is rejected, not converted, because ids serve as map keys and are compared
  // strictly.
  if (!Number.isSafeInteger(id)) return null
  return {
    id: id as number,
    nickname: isText(nickname) ? nickname : '',
    avatar_url: isText(avatar_url) ? avatar_url : '',
  }
}

function readAccount(entry: unknown, secret: SecretReader): SavedAccount | null {
  if (!isRecord(entry)) return null
  const profile = readProfile(entry)
  const token = secret(entry.tokenEnc, entry.token)
  // An account whose token can't be opened is left out here, but `createSealedSecrets` keeps its
  // sealed form for the file.
  return profile && token ? { ...profile, token } : null
}

/** Reads an account of the page's list and keeps its other fields. Null if the account isn't valid. */
export function readGivenAccount(entry: unknown): SavedAccount | null {
  if (!isRecord(entry) || !isText(entry.token) || entry.token === '') return null
  const profile = readProfile(entry)
  // The order matters: the checked profile overwrites the raw fields, so a nickname of 5 becomes
  // ''.
  return profile && { ...entry, ...profile, token: entry.token }
}

/** Reads the content of a preferences file. Missing and invalid values get their defaults. */
export function readPreferences(file: Record<string, unknown>, secret: SecretReader) {
  // An empty `deviceId` tells `load` to create one. `hideToTray` is the flag here that defaults to
  // true, so it needs a real boolean to be switched off.
  const preferences: Preferences = {
    notifications: normalizeNotificationPrefs(file.notifications),
    theme: oneOf<Theme>(file.theme, ['auto', 'light', 'dark'], 'dark'),
    hideToTray: typeof file.hideToTray === 'boolean' ? file.hideToTray : true,
    voiceWidget: readVoiceWidgetPrefs(file.voiceWidget),
    trayHintShown: file.trayHintShown === true,
    token: secret(file.tokenEnc, file.token),
    accounts: [],
    deviceId: isText(file.deviceId) ? file.deviceId : '',
    updateChannel: isUpdateChannel(file.updateChannel) ? file.updateChannel : 'public',
    skippedVersion: isText(file.skippedVersion) ? file.skippedVersion : null,
    gamePaths: readGamePaths(file.gamePaths),
  }
  // Kept apart from the accounts, so the hashes don't travel with the list in `preferences`.
  const onlineResume = new Map<number, string>()
  for (const entry of Array.isArray(file.accounts) ? file.accounts : []) {
    const account = readAccount(entry, secret)
    if (!account) continue
    preferences.accounts.push(account)
    const hash = secret(entry.onlineOwnerEnc, entry.onlineOwner)
    // A missing or malformed hash costs only the resume entry; the account stays in the list.
    if (isResumeHash(hash)) onlineResume.set(account.id, hash)
  }
  // Null for the window or the widget means that no valid place was stored. `catchUp` relies on
  // this when it fills gaps with `??=`.
  return {
    preferences,
    onlineResume,
    windowState: readWindowState(file.window),
    voiceWidgetPosition: readPlace(file.voiceWidgetPosition),
  }
}
