/*
 * Checks atomic writes on real files: content, mode, leftovers and the order of overlapping
 * writes. To get a certain overlap, a test stops one write halfway, starts another and then lets
 * the first go on. It is stopped either by a held file together with a replaced `setTimeout`, or
 * by holding back one call of `fs.promises`.
 */
import { randomUUID } from 'node:crypto'
import fs, { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { holdFile } from './locks.fixture'
import { writeFileAtomicSync, writeJsonAtomic } from './write-json'

let folder: string
let file: string
/**
 * Lists the folder as well, so a temporary file left behind fails the comparison.
 */
const onDisk = () => [readdirSync(folder), readFileSync(file, 'utf8')]

/** Calls `pause` instead of waiting between two tries. */
const onPause = (pause: (resume: () => void) => void) =>
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(pause as never)

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vostrala-files-'))
  file = path.join(folder, 'receipt.json')
  writeFileSync(file, 'old', { mode: 0o644 })
})
afterEach(() => {
  vi.restoreAllMocks()
  // Restoring a spy changes only the `fs` object. This passes the change on to named imports, such
  // as those in `write-json`.
  syncBuiltinESMExports()
  rmSync(folder, { recursive: true })
})

test('the file is replaced whole and for this user alone, or not at all', async () => {
  await writeJsonAtomic(file, { ok: true })
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)
  // `JSON.stringify` throws on a BigInt before any write starts, so the content from the first
  // write stays.
  await expect(writeJsonAtomic(file, { size: 1n })).rejects.toThrow()
  expect(onDisk()).toEqual([['receipt.json'], '{"ok":true}'])
})

test('what a killed client left goes; what is being written stays', async () => {
  // The first name has the UUID form of a temporary file and belongs to no running write, so it
  // goes. `notes.tmp` lacks the UUID and must stay.
  for (const name of [`other.json.${randomUUID()}.tmp`, 'notes.tmp'])
    writeFileSync(path.join(folder, name), 'half')
  const lock = holdFile(file)
  const paused = new Promise<() => void>(onPause)
  const waiting = writeJsonAtomic(file, 1)
  const resume = await paused
  // This write clears the same folder while the first one's temporary file waits there. If it were
  // removed, the first write would fail after `resume`.
  await writeJsonAtomic(path.join(folder, 'second.json'), 2)
  lock.release()
  resume()
  await waiting
  expect(readdirSync(folder).toSorted()).toEqual(['notes.tmp', 'receipt.json', 'second.json'])
})

test('a write that waits for a reader does not land on top of a later one', async () => {
  const lock = holdFile(file)
  const paused = new Promise<() => void>(onPause)
  const first = writeJsonAtomic(file, 'first')
  const resume = await paused
  lock.release()
  // The lock is gone, so only the queue for this file keeps the second write behind the paused
  // one.
  const second = writeJsonAtomic(file, 'second')
  // Gives the second write enough time to overtake the first one, which must not happen.
  for (const value of [1, 2]) await writeJsonAtomic(path.join(folder, 'other.json'), value)
  resume()
  await Promise.all([first, second])
  expect(readFileSync(file, 'utf8')).toBe('"second"')
})

test.each(['mkdir', 'open', 'rename'] as const)(
  'an older write whose %s is still with the system does not land on top of a synchronous one',
  async (call) => {
    const original = fs.promises[call] as (...args: unknown[]) => Promise<unknown>
    let letGo!: () => void
    const held = new Promise<void>((resolve) => (letGo = resolve))
    const handedOver = new Promise<void>((resolve) => {
      // Holds back only the first call. `handedOver` resolves once the older write has reached it,
      // so the synchronous write surely falls in between.
      vi.spyOn(fs.promises, call).mockImplementationOnce((async (...args: unknown[]) => {
        resolve()
        await held
        return original(...args)
      }) as never)
    })
    syncBuiltinESMExports()
    const older = writeJsonAtomic(file, 'older')
    await handedOver
    writeFileAtomicSync(file, 'newer')
    letGo()
    // Resolves although the write was overtaken: a held `rename` no longer finds its temporary
    // file, and that error is swallowed.
    await older
    expect(onDisk()).toEqual([['receipt.json'], 'newer'])
  },
)

test('a synchronous write outlasts a short reader', () => {
  holdFile(file, { forMs: 40 })
  writeFileAtomicSync(file, 'new')
  expect(onDisk()).toEqual([['receipt.json'], 'new'])
})

test.each([
  ['writeJsonAtomic', () => writeJsonAtomic(file, 'new')],
  ['writeFileAtomicSync', async () => writeFileAtomicSync(file, 'new')],
])('%s gives up on a reader that stays, and leaves nothing behind', async (_name, write) => {
  const lock = holdFile(file)
  onPause((resume) => resume())
  await expect(write()).rejects.toMatchObject({ code: 'EPERM' })
  lock.release()
  expect(onDisk()).toEqual([['receipt.json'], 'old'])
})
