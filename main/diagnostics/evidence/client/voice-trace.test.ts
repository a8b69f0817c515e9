import { mkdir, mkdtemp, open, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createVoiceTrace } from './voice-trace'

vi.mock('node:fs/promises', { spy: true })

// On Windows no other user can write to the temporary folder, and a file's owner can't be checked.
const isShared = process.platform !== 'win32'

let folder: string
const file = () => path.join(folder, 'vostrala-voice-trace.jsonl')
beforeEach(async () => void (folder = await mkdtemp(path.join(tmpdir(), 'voice-trace-'))))
afterEach(() => {
  vi.restoreAllMocks()
  return rm(folder, { recursive: true })
})

test('writes one bounded line for each record', async () => {
  const trace = createVoiceTrace({ folder, isShared, pid: 7 })
  trace.start()
  trace.record({ event: 'joined', text: 'x'.repeat(600), nested: {}, level: NaN, ok: true })
  await trace.settled()
  const lines = (await readFile(file(), 'utf8'))
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
  expect(lines).toMatchObject([
    { event: 'logger.started', pid: 7 },
    { event: 'joined', text: 'x'.repeat(500), ok: true },
  ])
  expect(Object.keys(lines[1])).toEqual(['receivedAt', 'pid', 'event', 'text', 'ok'])
})

test('keeps 32 entries of a record and 10000 records of a run, and opens the file once for a burst', async () => {
  vi.mocked(open).mockClear()
  const trace = createVoiceTrace({ folder, isShared, pid: 7 })
  trace.record(Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`k${index}`, index])))
  for (let count = 2; count <= 10_001; count++) trace.record({ count })
  await trace.settled()
  const lines = (await readFile(file(), 'utf8')).trim().split('\n')
  expect(Object.keys(JSON.parse(lines[0]!)).at(-1)).toBe('k31')
  expect(JSON.parse(lines.at(-1)!).count).toBe(10_000)
  expect([lines.length, vi.mocked(open).mock.calls.length]).toEqual([10_000, 1])
})

test('goes on after an append that failed', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const trace = createVoiceTrace({ folder, isShared, pid: 7 })
  await rm(folder, { recursive: true })
  trace.record({ event: 'lost' })
  await trace.settled()
  await mkdir(folder)
  trace.record({ event: 'kept' })
  await trace.settled()
  expect(JSON.parse(await readFile(file(), 'utf8')).event).toBe('kept')
})

test.runIf(isShared)("never follows somebody else's link, and says so once", async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const victim = path.join(folder, 'victim')
  await writeFile(victim, 'mine')
  await symlink(victim, file())
  const trace = createVoiceTrace({ folder, isShared, pid: 7 })
  for (const event of ['one', 'two', 'three']) {
    trace.record({ event })
    await trace.settled()
  }
  expect([await readFile(victim, 'utf8'), warn.mock.calls.length]).toEqual(['mine', 1])
})
