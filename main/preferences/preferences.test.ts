/*
 * Tests the preferences store through files in a temporary folder, with a fake keychain that can
 * refuse its service. `start` and `quit` play one client after another on the same folder, and
 * `running` remembers the current one, so `start` flushes its predecessor before it creates the
 * next. What must outlive a client is therefore checked on a second one, and what must not reach
 * the disk on the text that `quit` returns. Locked files are played by `holdFile`, together with
 * fake timers, and migrations are tested on plain objects.
 */
import {
  mkdtempSync,
  linkSync,
  readFileSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { holdFile } from '../system/locks.fixture'
import {
  createKeychain,
  createPreferencesStore,
  servePreferenceChannels,
  type PreferencesStore,
} from './index'
import { migratePreferences } from './migrate'

let folder: string
/**
 * `unavailable` admits that it can't encrypt; `throwing` claims that it can and then fails, so
 * both refusals of the keychain are covered.
 */
let keychainState: 'open' | 'unavailable' | 'throwing'
const onAccountsSaved = vi.fn()

function reversed(bytes: Buffer) {
  if (keychainState !== 'open') throw new Error('refused')
  // `reverse` works in place, so it gets a copy. Reversing twice restores the bytes, which makes
  // this function both the cipher and its inverse.
  return Buffer.from(bytes).reverse()
}

const file = () => path.join(folder, 'preferences.json')
let running: PreferencesStore | undefined

/** Quits the client and returns the text of its preferences file. */
function quit() {
  running?.flushPreferences()
  running = undefined
  return readFileSync(file(), 'utf8')
}

/** Starts a client with the files that the previous one has left. */
function start() {
  running?.flushPreferences()
  running = createPreferencesStore({
    directory: () => folder,
    keychain: createKeychain({
      isEncryptionAvailable: () => keychainState !== 'unavailable',
      encryptString: (secret) => reversed(Buffer.from(`sealed ${secret}`)),
      decryptString: (sealed) => reversed(sealed).toString().slice('sealed '.length),
    }),
    onAccountsSaved,
  })
  return running
}

const written = () => JSON.parse(readFileSync(file(), 'utf8')) as Record<string, unknown>
const account = (id: number) => ({ id, nickname: `玩家${id}`, avatar_url: '', token: `token-${id}` })
const signedIn = { token: 'token-1', accounts: [account(1), account(2)] }
/**
 * 64 times `a`; the pattern `aaaa` finds it if it is written unsealed.
 */
const resumeHash = 'a'.repeat(64)

beforeEach(() => {
  running = undefined
  folder = mkdtempSync(path.join(os.tmpdir(), 'vostrala-preferences-'))
  keychainState = 'open'
  onAccountsSaved.mockClear()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  // The removal may wait between its attempts, which needs real timers.
  vi.useRealTimers()
  // The client may still be writing a file, so the removal is repeated.
  return rm(folder, { recursive: true, maxRetries: 10 })
})

test('a sign-in outlives the client, and no secret stands on the disk', () => {
  const first = start()
  first.savePreferences(signedIn)
  first.setOnlineResume(2, resumeHash)
  expect(quit()).not.toMatch(/token-|aaaa/)
  const second = start()
  expect(second.getPreferences()).toEqual(first.getPreferences())
  expect(second.readOnlineResume(2)).toBe(resumeHash)
})

test('without a keychain a sign-in lasts as long as the client', () => {
  keychainState = 'unavailable'
  const without = start()
  expect(without.savePreferences({ token: 'token-3', accounts: [account(3)] }).token).toBe('token-3')
  // The token is dropped rather than written unsealed.
  expect(quit()).not.toContain('token-')
  expect(start().getPreferences()).toMatchObject({ token: null, accounts: [] })
})

describe.each(['unavailable', 'throwing'] as const)('a keychain that is %s', (refusal) => {
  /** A client with two saved accounts, whose keychain refuses from its start or from now on. */
  function refusedClient(since: 'start' | 'now') {
    const first = start()
    first.savePreferences(signedIn)
    first.setOnlineResume(2, resumeHash)
    first.flushPreferences()
    keychainState = refusal
    // `start` opens the file with a keychain that refuses already, so the saved tokens can't be
    // read. `now` keeps the client that holds them in memory.
    return since === 'start' ? start() : first
  }
  function nextDay() {
    expect(quit()).not.toMatch(/token-|aaaa/)
    keychainState = 'open'
    return start()
  }

  test.each(['start', 'now'] as const)('since %s loses nothing, nor the caches', (since) => {
    const store = refusedClient(since)
    store.savePreferences({ theme: 'light', accounts: store.getPreferences().accounts })
    // Both accounts must be reported, although since `start` their tokens can't be opened.
    expect(onAccountsSaved).toHaveBeenLastCalledWith([1, 2])
    const next = nextDay()
    expect(next.getPreferences()).toMatchObject({ ...signedIn, theme: 'light' })
    expect(next.readOnlineResume(2)).toBe(resumeHash)
  })

  const again = { ...account(2), token: 'token-new' }
  // Nothing new can be sealed here. Account 3 is therefore lost by the next day, and account 2
  // falls back from `token-new` to the sealed `token-2`. A removal still counts, but just for an
  // account that this client has had in its list: in the last case 2 goes, and 1, which stayed
  // sealed, remains.
  test.each([
    ['signing out', 'now', [{ token: null }], null, [1, 2]],
    ['removing an account', 'now', [{ accounts: [account(1)] }], 'token-1', [1]],
    ['choosing the other account', 'now', [{ token: 'token-2' }], 'token-2', [1, 2]],
    ['a third account', 'start', [{ token: 'token-3' }, { accounts: [account(3)] }], null, [1, 2]],
    ['a new sign-in', 'start', [{ token: again.token }, { accounts: [again] }], 'token-2', [2, 1]],
    ['removing that one', 'start', [{ accounts: [again] }, { accounts: [], token: null }], null, [1]],
  ] as const)('%s', (_case, since, patches, token, ids) => {
    const store = refusedClient(since)
    for (const patch of patches) store.savePreferences(patch as never)
    expect(nextDay().getPreferences()).toMatchObject({ token, accounts: ids.map(account) })
  })

  test('and answers again before the quit gets the token that was renewed meanwhile', () => {
    const store = refusedClient('start')
    store.savePreferences({ token: again.token, accounts: [again] })
    keychainState = 'open'
    // The keychain answers again by now, so this flush can seal `token-new`.
    store.flushPreferences()
    expect(nextDay().getPreferences()).toMatchObject({ token: again.token, accounts: [again, account(1)] })
  })
})

describe('a file that another program holds', () => {
  beforeEach(() => {
    vi.useFakeTimers()
    start().savePreferences({ ...signedIn, theme: 'light', gamePaths: { isles: '/isles' } })
    quit()
  })

  test('for a moment is read all the same', () => {
    holdFile(file(), { isExclusive: true, forMs: 500 })
    expect(start().getPreferences()).toMatchObject(signedIn)
  })

  test('through the start is not written over, and later takes what changed meanwhile', () => {
    const { deviceId } = written()
    onAccountsSaved.mockClear()
    const lock = holdFile(file(), { isExclusive: true })
    const store = start()
    store.savePreferences({ accounts: [account(2)], hideToTray: false, gamePaths: { karts: '/karts' } })
    store.savePreferences({ accounts: [account(3)], token: 'token-3' })
    // The list in the file is still unknown, so a report now would leave out its accounts.
    expect(onAccountsSaved).not.toHaveBeenCalled()
    lock.release()
    vi.runOnlyPendingTimers()
    store.savePreferences({ accounts: [account(3)] })
    // Account 2 was in this client's list and then left out, so it is removed from the file too.
    // Account 1 has never been in that list and stays. `gamePaths` gains `karts` beside `isles`.
    expect(start().getPreferences()).toMatchObject({
      deviceId,
      theme: 'light',
      hideToTray: false,
      gamePaths: { isles: '/isles', karts: '/karts' },
      token: 'token-3',
      accounts: [account(3), account(1)],
    })
  })

  test('and that is damaged is set aside once it can be', () => {
    writeFileSync(file(), '{"theme": "li')
    const lock = holdFile(file())
    const store = start()
    store.savePreferences({ theme: 'auto' })
    lock.release()
    // The renaming and the writing wait for the release: the damaged text must not be overwritten
    // before it has been put aside.
    store.flushPreferences()
    expect(readFileSync(path.join(folder, 'preferences.unreadable.json'), 'utf8')).toBe('{"theme": "li')
    expect(written().theme).toBe('auto')
  })

  test.each(['by itself', 'at quit'])('gets the sign-out later: %s', async (when) => {
    const store = start()
    const lock = holdFile(file(), { forMs: 600 })
    store.savePreferences({ token: null })
    await vi.advanceTimersByTimeAsync(500)
    // After 500 of the 600 ms nothing has waited for the lock, and the file still holds the sealed
    // token: saving doesn't block the client.
    expect([lock.waitedMs, written().tokenEnc]).toEqual([0, expect.any(String)])
    // At quit there is no later attempt, so the flush has to wait out the lock.
    if (when === 'at quit') store.flushPreferences()
    else {
      lock.release()
      // `waitFor` moves the fake timers on while it polls, so the delayed attempt gets its turn.
      await vi.waitFor(() => expect(written().tokenEnc).toBeNull(), 10_000)
    }
    expect(start().getPreferences().token).toBeNull()
  })
})

test('a list with an entry that is no account changes nothing; an account without a name is one', async () => {
  const store = start()
  const before = store.savePreferences(signedIn)
  const { registry, call } = registryWithPages()
  servePreferenceChannels(registry, store, () => {})
  // No entry, an empty token, and an id that is text. `theme` must stay unchanged too, because the
  // request is refused as a whole.
  for (const entry of [null, { ...account(3), token: '' }, { ...account(3), id: '3' }]) {
    const answer = await call('prefs:set', { theme: 'light', accounts: [entry] })
    expect(JSON.stringify(answer)).toContain('账号不合法')
    expect(store.getPreferences()).toEqual(before)
  }
  await call('prefs:set', { accounts: [{ ...account(1), nickname: null }] })
  expect(start().getPreferences().accounts).toEqual([{ ...account(1), nickname: '' }])
})

test('secrets that an older installation left in the open are sealed at the next start', () => {
  writeFileSync(file(), JSON.stringify({ ...signedIn, deviceId: 'd' }))
  expect(start().getPreferences()).toMatchObject(signedIn)
  expect(quit()).not.toContain('token-')
})

// The first two aren't JSON; the last two are, but hold no record.
test.each(['', '{"theme": "li', '[]', 'null'])('a file that reads %j is put aside, not lost', (text) => {
  writeFileSync(file(), text)
  const { deviceId, theme } = start().getPreferences()
  expect(theme).toBe('dark')
  // The new file must keep the id that the client has already given out.
  expect(JSON.parse(quit()).deviceId).toBe(deviceId)
  expect(readFileSync(path.join(folder, 'preferences.unreadable.json'), 'utf8')).toBe(text)
})

test('settings that make no sense take their defaults, the others stay', () => {
  const wrong = { theme: 'pink', hideToTray: 'yes', updateChannel: 'X!', notifications: { mode: 'loud' } }
  const right = { deviceId: 'd', gamePaths: { isles: '/isles', odd: 7 }, skippedVersion: '1.2.0' }
  // Unlike a list from a page, a list in the file loses just its invalid entries: account 2 stays.
  const accounts = [{ ...account(1), id: '1' }, null, account(2)]
  writeFileSync(file(), JSON.stringify({ ...wrong, ...right, accounts }))
  expect(start().getPreferences()).toMatchObject({
    theme: 'dark',
    hideToTray: true,
    updateChannel: 'public',
    notifications: { mode: 'custom', corner: 'bottom-right' },
    deviceId: 'd',
    gamePaths: { isles: '/isles' },
    skippedVersion: '1.2.0',
    accounts: [account(2)],
  })
})

test('a client that dies while it saves leaves the old file whole, and nothing that piles up', () => {
  start().savePreferences({ skippedVersion: 'old' })
  const before = quit()
  // A hard link to the old file. It would show if the client wrote into that file instead of a new one.
  const old = path.join(folder, 'old')
  linkSync(file(), old)
  // Stands for a write that was cut off. The next save must cope with it and leave no trace of it.
  writeFileSync(`${file()}.tmp`, 'half a fi')
  start().savePreferences({ skippedVersion: 'new' })
  quit()
  expect(readFileSync(old, 'utf8')).toBe(before)
  rmSync(old)
  expect(written().skippedVersion).toBe('new')
  expect(readdirSync(folder)).toEqual(['preferences.json'])
})

test.skipIf(process.platform === 'win32')('the file is for this user alone, whatever lay in the way', () => {
  const elsewhere = path.join(folder, 'elsewhere')
  writeFileSync(elsewhere, 'untouched', { mode: 0o644 })
  writeFileSync(file(), '{"deviceId":"d"}', { mode: 0o644 })
  // A writer that followed this link would put the accounts into `elsewhere`, which other users
  // can read.
  symlinkSync(elsewhere, `${file()}.tmp`)
  start().savePreferences(signedIn)
  quit()
  expect([statSync(file()).mode & 0o777, readFileSync(elsewhere, 'utf8')]).toEqual([0o600, 'untouched'])
})

test('a member without a value changes nothing, and null does', () => {
  const store = start()
  store.savePreferences({ ...signedIn, theme: 'light' })
  const merged = store.savePreferences({ theme: undefined, accounts: undefined, token: null })
  expect(merged).toMatchObject({ theme: 'light', accounts: signedIn.accounts, token: null })
  expect(start().getPreferences()).toEqual(merged)
})

test('a window that is dragged is written once a second, and at once when the client quits', async () => {
  vi.useFakeTimers()
  // This client creates the file, which `written` needs below.
  start().getPreferences()
  quit()
  const store = start()
  const place = (x: number) => ({ bounds: { x, y: 0, width: 1000, height: 700 }, maximized: false })
  store.setWindowState(place(1))
  vi.advanceTimersByTime(600)
  store.setWindowState(place(2))
  expect(written()).not.toHaveProperty('window')
  // Completes one second since the first move. The second move changed what is written, but didn't
  // start the second anew.
  vi.advanceTimersByTime(400)
  await vi.waitFor(() => expect(written().window).toEqual(place(2)), 10_000)
  // `start` flushes the client before it, so no time has to pass.
  store.setWindowState(place(3))
  expect(start().getWindowState()).toEqual(place(3))
})

test('a removed account takes along what was kept for it', () => {
  const store = start()
  store.savePreferences(signedIn)
  store.setOnlineResume(2, resumeHash)
  store.savePreferences({ accounts: [account(1)] })
  expect(onAccountsSaved).toHaveBeenLastCalledWith([1])
  // The removal has deleted the value, so adding the account again doesn't bring it back.
  store.savePreferences({ accounts: [account(1), account(2)] })
  expect(store.readOnlineResume(2)).toBeNull()
})

// The channel is trimmed and put in lower case. In the last case the argument is invalid, and the
// valid variable isn't used in its place.
test.each([
  [['--update-channel=Beta'], {}, 'beta'],
  [[], { VSL_UPDATE_CHANNEL: ' internal ' }, 'internal'],
  [['--update-channel=9!'], { VSL_UPDATE_CHANNEL: 'beta' }, 'public'],
])('started with %j and %j it follows the channel %s from then on', (args, env, channel) => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  start().applyUpdateChannelSwitch(args, env)
  expect(start().getPreferences().updateChannel).toBe(channel)
})

test('an update resets a setting once', () => {
  const migrations = [{ id: 'new-corner', resetPrefs: ['notifications.corner', 'theme'] }]
  const stored = { theme: 'light', notifications: { mode: 'off', corner: 'top-left' } }
  // `migratePreferences` changes its argument, and `stored` is needed unchanged below.
  const file: Record<string, unknown> = structuredClone(stored)
  expect(migratePreferences(file, migrations)).toBe(true)
  expect(file).toEqual({ notifications: { mode: 'off' }, appliedPreferenceMigrations: ['new-corner'] })
  // Both settings have values again, as if the user had chosen them anew; the recorded id keeps
  // them from being reset.
  expect(migratePreferences({ ...file, ...stored }, migrations)).toBe(false)
})
