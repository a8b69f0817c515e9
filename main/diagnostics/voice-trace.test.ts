import { mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createVoiceTrace } from './voice-trace'

let folder: string
const file = () => path.join(folder, 'vostrala-voice-trace.jsonl')
beforeEach(async () => void (folder = await mkdtemp(path.join(tmpdir(), 'voice-trace-'))))
afterEach(() => rm(folder, { recursive: true }))

test('writes one bounded line for each record', async () => {
  const trace = createVoiceTrace({ folder, isShared: true, pid: 7 })
  trace.start()
  trace.record({ event: 'joined', text: 'x'.repeat(600), nested: {}, level: NaN, ok: true })
  trace.record('no record')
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

test("never follows somebody else's link, and says so once", async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const victim = path.join(folder, 'victim')
  await writeFile(victim, 'mine')
  await symlink(victim, file())
  const trace = createVoiceTrace({ folder, isShared: true, pid: 7 })
  for (const event of ['one', 'two', 'three']) trace.record({ event })
  await trace.settled()
  expect([await readFile(victim, 'utf8'), warn.mock.calls.length]).toEqual(['mine', 1])
})
