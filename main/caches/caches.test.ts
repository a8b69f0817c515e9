/*
 * Tests the account caches through their channels, with files in a new temporary folder for each
 * test. A test sends requests with `call`, then looks at the replies or at the files. Calling
 * `start` again within a test replaces the caches in memory but keeps the folder, so what is read
 * afterwards comes from the disk. The timers are fake, so the write delay passes when a test moves
 * the clock, while the file work takes real time and has to be waited for.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { holdFile } from '../system/locks.fixture'
import { createAccountCaches, serveAccountCaches } from './index'

let home: string
let caches: ReturnType<typeof createAccountCaches>
let call: (...request: Parameters<ReturnType<typeof registryWithPages>['ask']>) => Promise<any>

/** Starts a new client on the files that the previous one has left. */
function start() {
  caches = createAccountCaches({ directory: () => home })
  const { registry, ask } = registryWithPages()
  serveAccountCaches(registry, caches)
  call = ask
}

const file = (...names: string[]) => path.join(home, 'account-cache', ...names)
/**
 * Each check of `vi.waitFor` also moves the fake clock, so a delayed write can come due during the
 * wait. While the file doesn't exist, the read throws and the check is repeated.
 */
const written = (id: string, text: string | RegExp) =>
  vi.waitFor(() => expect(readFileSync(file(id, 'chat.json'), 'utf8')).toMatch(text), 10_000)
/**
 * The times are compared as text, so the padding is needed: "009" sorts before "010", but "9"
 * would sort after "10".
 */
const row = (id: number) => ({ id, last_message_at: `2026-01-01T00:00:00.${String(id).padStart(3, '0')}Z` })
const rows = (count: number) => Array.from({ length: count }, (_, index) => row(index + 1))

beforeEach(() => {
  vi.useFakeTimers()
  home = mkdtempSync(path.join(os.tmpdir(), 'vostrala-caches-'))
  start()
})
afterEach(() => {
  vi.useRealTimers()
  // The client may still be writing a file, so the removal is repeated.
  return rm(home, { recursive: true, maxRetries: 10 })
})

test('a long list keeps its newest entries, a short one its order', async () => {
  // Of these 251 entries the one with id 0 has no time and counts as the oldest. It goes together
  // with 1 to 50, which leaves 250 down to 51.
  const { conversations } = await call('chat-cache:set', 7, { conversations: [{ id: 0 }, ...rows(250)] })
  expect(conversations).toHaveLength(200)
  expect([conversations[0].id, conversations.at(-1).id]).toEqual([250, 51])
  expect((await call('chat-cache:set', 7, { conversations: rows(150) })).conversations).toEqual(rows(150))

  // `seen_at` runs from 0 to 500. One entry too many means that id 1 with 0 is dropped, and id 2
  // comes last.
  const people = Array.from({ length: 501 }, (_, index) => ({ id: index + 1, seen_at: index }))
  expect((await call('people-cache:set', 7, { people })).people.at(-1).id).toBe(2)
})

test('a patch changes only the fields that it has', async () => {
  await call('chat-cache:set', 7, { cursor: 'c1', conversations: rows(1) })
  expect(await call('chat-cache:set', 7, { cursor: null })).toEqual({ cursor: null, conversations: rows(1) })
  await call('chat-cache:set', 7, { cursor: 'c2' })
  // An undefined field counts as missing and keeps the old value, while null above and the empty
  // list here are values that replace it.
  expect(await call('chat-cache:set', 7, { cursor: undefined, conversations: [] })).toEqual({
    cursor: 'c2',
    conversations: [],
  })
})

test('changes are written two seconds after the first, or at quit', async () => {
  await call('chat-cache:set', 7, { cursor: 'early' })
  vi.advanceTimersByTime(1900)
  await call('chat-cache:set', 7, { cursor: 'late' })
  expect(existsSync(file('7'))).toBe(false)
  // This makes 2000 ms since the first change. The second change didn't start the delay again, and
  // its text is the one that gets written.
  vi.advanceTimersByTime(100)
  await written('7', '{"cursor":"late","conversations":[]}\n')

  await call('people-cache:set', 7, { people: [{ id: 3 }] })
  // The new client reads the file right away, so the flush must have finished writing when it
  // returns.
  caches.flushPeopleCache()
  start()
  expect(await call('people-cache:get', 7)).toEqual({ people: [{ id: 3 }] })
  expect((await call('chat-cache:get', 7)).cursor).toBe('late')
})

test('a file that another program holds stays whole and is written later; the others are not held up', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  caches.setChatCache(7, { cursor: 'old' })
  caches.flushChatCache()
  const lock = holdFile(file('7', 'chat.json'))
  for (const id of [7, 8]) caches.setChatCache(id, { cursor: 'new' })
  await written('8', /new/)
  expect([lock.waitedMs, readFileSync(file('7', 'chat.json'), 'utf8')]).toEqual([
    0,
    expect.stringContaining('old'),
  ])
  lock.release()
  await written('7', /new/)
})

test('damaged files read as empty', async () => {
  mkdirSync(file('7'), { recursive: true })
  writeFileSync(file('7', 'people.json'), '{"people":[{')
  // This file parses, but both fields have the wrong type, so each is replaced on its own. The
  // other file fails already at parsing.
  writeFileSync(file('7', 'chat.json'), '{"cursor":5,"conversations":{}}')
  expect(await call('people-cache:get', 7)).toEqual({ people: [] })
  expect(await call('chat-cache:get', 7)).toEqual({ cursor: null, conversations: [] })
})

test('a removed account leaves nothing behind, also not what was being written or still to be', async () => {
  for (const name of ['3', '7', '25', '007', 'notes']) mkdirSync(file(name), { recursive: true })
  for (const id of [3, 4, 12]) caches.setChatCache(id, { cursor: 'c' })
  // This starts the writes. None of them can have ended when the accounts are removed.
  vi.advanceTimersByTime(2000)
  // This change is still waiting for its delay when the accounts are removed, unlike the chat
  // writes above.
  caches.setPeopleCache(3, { people: [] })
  caches.pruneAccountCaches([7, 12])
  await written('12', /c/)
  // The delay of the dropped people change passes here. If it were still written, folder 3 would
  // come back.
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(readdirSync(file()).toSorted()).toEqual(['007', '12', '7', 'notes']), 10_000)
})
