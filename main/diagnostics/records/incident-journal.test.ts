import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as accountFolder from './account-folder'
import { createIncidentJournal } from './incident-journal'

const DAY = 86_400_000

let root: string
let directory: string
let file: string
let now: number
let isRemoved: boolean
const createJournal = () =>
  createIncidentJournal({ scope: () => ({ directory, key: '7' }), scopeExists: () => !isRemoved }, () => now)
const incidentsOf = async (journal: ReturnType<typeof createJournal>) =>
  (await journal.snapshot()).incidents as Record<string, any>[]

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'vostrala-journal-'))
  directory = path.join(root, '7')
  file = path.join(directory, 'diagnostics.json')
  now = Date.parse('2026-05-01T10:00:00Z')
  isRemoved = false
})
afterEach(() => rm(root, { recursive: true }))

test('tells the story of a room across a restart', async () => {
  const journal = createJournal()
  const failure = { room_id: '5', error_class: 'timeout', error_code: 'ETIMEDOUT', message: 'secret' }
  const history = {
    events: [
      { kind: 'http', route: 'lease' },
      { kind: 'join_started', step: 'a/b', phase: 'lease', virtual_ip: '10.0.0.2' },
    ],
  }
  const id = await journal.record('failure', failure, history)
  now += 1000
  await journal.record('failure', failure)
  await journal.record('repair', { stage: 'repair_started', elapsed_ms: 3 })
  await journal.record('failure', { ...failure, error_class: 'no_route' })
  await expect(journal.record('recovered', { room_id: '6' })).resolves.toBeNull()
  await expect(journal.record('recovered', { room_id: '5', elapsed_ms: 9 })).resolves.toBe(id)

  const report = '8f1c7a90-0000-4000-8000-00000000abcd'
  const upload = { room_id: '5', incident_id: id, report_id: report, recovery: true }
  await createJournal().record('uploaded', upload)
  await expect(journal.record('uploaded', { ...upload, incident_id: report })).resolves.toBeNull()
  const later = await createJournal().record('failure', failure)
  expect(later).not.toBe(id)

  const [first, second] = await incidentsOf(createJournal())
  expect(first).toEqual({
    id,
    first_at: '2026-05-01T10:00:00.000Z',
    last_at: '2026-05-01T10:00:01.000Z',
    room_id: '5',
    error_class: 'no_route',
    status: 'recovered',
    failure_count: 3,
    first_failure: [{ kind: 'join_started', phase: 'lease', virtual_ip: '10.0.0.2' }],
    events: [
      {
        kind: 'failure',
        room_id: '5',
        error_class: 'timeout',
        error_code: 'ETIMEDOUT',
        count: 2,
        first_at: '2026-05-01T10:00:00.000Z',
        at: '2026-05-01T10:00:01.000Z',
      },
      expect.objectContaining({ kind: 'repair', stage: 'repair_started' }),
      expect.objectContaining({ kind: 'failure', error_class: 'no_route', count: 1 }),
      expect.objectContaining({ kind: 'recovered' }),
      expect.objectContaining({ kind: 'uploaded' }),
    ],
    recovery_report_id: report,
  })
  expect(second).toMatchObject({ id: later, status: 'open' })
})

test('a burst of failures becomes one write', async () => {
  const journal = createJournal()
  const open = vi.spyOn(accountFolder, 'openAccountFolder')
  const burst = Array.from({ length: 100 }, () =>
    journal.record('failure', { room_id: '5', error_class: 'timeout' }),
  )
  expect(new Set(await Promise.all(burst)).size).toBe(1)
  expect(open).toHaveBeenCalledTimes(1)
  open.mockRestore()
  expect(await incidentsOf(journal)).toMatchObject([{ failure_count: 100, events: [{ count: 100 }] }])
})

test('failures of many rooms leave room for a repair', async () => {
  const journal = createJournal()
  const failures = Array.from({ length: 17 }, (_, room) => journal.record('failure', { room_id: `${room}` }))
  const repair = journal.record('repair', { room_id: '16' })
  expect((await Promise.all(failures)).map(Boolean)).toEqual([...Array(16).fill(true), false])
  await expect(repair).resolves.toBeTruthy()
  expect(await journal.snapshot()).toMatchObject({ status: 'present', dropped: 1 })
  expect(await incidentsOf(journal)).toHaveLength(8)
})

test('forgets after a day', async () => {
  const journal = createJournal()
  await journal.record('failure', { room_id: '5' })
  now += DAY / 2
  await journal.record('failure', { room_id: '6' })
  now += DAY / 2
  expect(await incidentsOf(journal)).toHaveLength(2)
  now += 1
  await journal.prune(directory)
  expect(JSON.parse(await readFile(file, 'utf8')).incidents).toMatchObject([{ room_id: '6' }])
  now += DAY
  await journal.prune(directory)
  await expect(readdir(directory)).resolves.toEqual([])
})

test.each([
  ['corrupt', '{"schema_version":1,"inci'],
  ['of another version', '{"schema_version":2,"incidents":[]}'],
  ['too large', ' '.repeat(2_097_153)],
])('a file that is %s counts for nothing, and is replaced', async (_case, text) => {
  await mkdir(directory)
  await writeFile(file, text)
  const journal = createJournal()
  expect(await journal.snapshot()).toMatchObject({ status: 'unavailable', incidents: [] })
  await journal.record('failure', { room_id: '5' })
  expect(await incidentsOf(journal)).toHaveLength(1)
})

// On Windows only some users may create symbolic links.
test.skipIf(process.platform === 'win32')('follows no link, neither to a file nor to a folder', async () => {
  const victim = path.join(root, 'victim')
  await mkdir(victim)
  await writeFile(path.join(victim, 'file'), '{"schema_version":1,"incidents":[]}')
  await mkdir(directory)
  await symlink(path.join(victim, 'file'), file)
  const journal = createJournal()
  expect(await journal.snapshot()).toMatchObject({ status: 'unavailable', incidents: [] })
  await journal.prune(directory)
  await journal.record('failure', { room_id: '5' })
  await expect(readFile(path.join(victim, 'file'), 'utf8')).resolves.toContain('"incidents":[]')

  await rm(directory, { recursive: true })
  await symlink(victim, directory)
  await expect(journal.record('failure', { room_id: '5' })).resolves.toBeNull()
  await expect(journal.snapshot()).resolves.toEqual({ status: 'unavailable' })
  await expect(readdir(victim)).resolves.toEqual(['file'])
})

test('an account that is removed while an incident waits to be written leaves no folder', async () => {
  const written = createJournal().record('failure', { room_id: '5' })
  isRemoved = true
  expect(await written).toBeNull()
  expect(await readdir(root)).toEqual([])
})
