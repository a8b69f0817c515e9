/*
 * Repair receipts are followed here from the start of a repair to the upload of its report, with
 * real files in a temporary folder and a platform played by a function. A test steers the store
 * through the shared `session` and `platform` variables and the faked clock, and sees the result
 * in `reports` and in the receipt files. Calling `start` again on the same folder stands for a
 * restarted client.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { gunzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RepairProgressEvent } from '../../../bridge'
import type { DiagnosticContext } from '../context'
import { addStep, createReceipt, type RepairReceipt } from './repair-receipt'
import { createRepairReceiptStore, flushRepairReceipts } from './repair-receipt-store'

const OPERATION = '0123456789abcdef0123456789abcdef'
const MINUTE = 60_000
const DAY = 86_400_000

/**
 * Uploads go on in the background after a repair has finished, so a check is repeated until it no
 * longer throws, for ten seconds at most.
 */
const soon = (check: () => unknown) => vi.waitFor(check, 10_000)

let root: string
let folder: string
let session: { id: string; token: string }
/** How the platform answers a report, and the reports that it has received. */
let platform: (id: string, signal: AbortSignal) => Response | Promise<Response>
let reports: Record<string, any>[]

const accept = (id: string) => Response.json({ id, expires_at: 'later' }, { status: 201 })
const read = async (name: string): Promise<RepairReceipt> =>
  JSON.parse(await readFile(path.join(folder, name), 'utf8'))
/**
 * This takes the first file of the folder, so it makes sense only while there is exactly one
 * receipt. `folder` stays that of account 7, even after a test has switched the session.
 */
const onlyReceipt = async () => {
  await flushRepairReceipts()
  return read((await readdir(folder))[0]!)
}

/** Starts a new client on the files that the previous one has left. */
function start() {
  const context = {
    version: '1.0.0',
    apiOrigin: 'https://api',
    // The session is read anew at each call, so a test that assigns another one changes the
    // account under a running store.
    session: () => session,
    secrets: () => ['room-secret'],
    async fetch(_url: string, { body, signal }: RequestInit) {
      const report = JSON.parse(gunzipSync(body as Buffer).toString())
      reports.push(report)
      return platform(report.report_id, signal!)
    },
  }
  return createRepairReceiptStore({
    // The token selects both the directory and the key, so another token means another set of
    // receipts.
    scope: () => ({ directory: path.join(root, session.token), key: session.token }),
    scopeExists: () => true,
    context: () => context as unknown as DiagnosticContext,
    connection: () => ({ connected: true, build: '1.0.0' }),
    // The helper answers at every probe and the service list is empty, so a repair that succeeds
    // is assessed as `already_available`.
    probe: async () => ({ schema_version: 1, status: 'available', reason: 'hello_verified' }) as never,
    variant: 'offline',
    platform: 'win32',
    helper: {
      // The path is there to be removed: `path` isn't a permitted key of the evidence, and the
      // first test looks for `Users` in the report.
      serviceState: async () => ({ status: 'present', services: [], path: 'C:/Users/me' }),
      macEvidence: { launchdUnifiedLog: async () => ({ status: 'unsupported' }) } as never,
      lifecycle: {} as never,
      logPaths: { helper: '', netcore: '', install: path.join(root, 'install.log') },
    },
  })
}

async function repair(store: ReturnType<typeof start>) {
  const receipt = await store.begin('profile')
  const step = { operationId: OPERATION, stage: 'elevation' } as const
  receipt.progress({ ...step, state: 'running' })
  receipt.progress({ ...step, state: 'succeeded' })
  receipt.finish({ ok: true, stage: 'handshake', operationId: OPERATION })
  // A second result must change nothing. The first test still expects the outcome `succeeded`.
  receipt.finish({ ok: false, stage: 'spawn' })
}

beforeEach(async () => {
  // Only `Date` is faked. Real timers keep running, which the polling and the time limits of the
  // evidence need.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-05-01T10:00:00Z') })
  root = await mkdtemp(path.join(tmpdir(), 'vostrala-receipts-'))
  session = { id: 'online', token: '7' }
  folder = path.join(root, '7', 'repair-reports')
  reports = []
  platform = accept
})
afterEach(async () => {
  vi.useRealTimers()
  // Flushing comes before the removal, so that no pending write meets a folder that is being
  // deleted.
  await flushRepairReceipts()
  await rm(root, { recursive: true })
})

test('a repair is written down, reported once, and kept as history', async () => {
  // Only the first line belongs in the report: the second comes from an update, and the third has
  // no record. Joining with CRLF leaves a `\r` at the end of a line, which the log's pattern has
  // to tolerate.
  const lines = [
    `10:00 service_operation {"operation_id":"${OPERATION}","source":"repair","phase":"requested","value":"room-secret"}`,
    `10:00 service_operation {"operation_id":"${OPERATION}","source":"update","phase":"requested"}`,
    '10:00 something else',
  ]
  await writeFile(path.join(root, 'install.log'), lines.join('\r\n'))
  const store = start()
  await repair(store)
  await soon(async () => expect((await onlyReceipt()).delivery.report_id).toBeTruthy())

  const { receipt } = await onlyReceipt()
  expect(reports).toMatchObject([
    {
      report_id: receipt.id,
      description: '自动诊断：组网服务修复（成功）',
      components: [{ name: 'client', version: '1.0.0' }],
      network_history: {
        automatic_helper_repair: {
          source: 'profile',
          outcome: 'succeeded',
          steps: [{ state: 'running' }, { state: 'succeeded', timing_source: 'client_observed' }],
          native_evidence: { status: 'present', records: [{ phase: 'requested' }] },
          launchd_log: { status: 'unsupported' },
          assessment: { category: 'already_available' },
        },
      },
    },
  ])
  // The sanitizer alone would keep `room-secret`, since `value` is a permitted key and the text
  // has only permitted characters. Its absence shows that the context's secrets are removed as
  // well.
  expect(JSON.stringify(reports)).not.toMatch(/Users|room-secret/)

  vi.setSystemTime(Date.now() + DAY)
  // A new store knows only what the files say, so sending nothing a day later proves that the
  // upload was recorded on disk.
  const next = start()
  await next.resume()
  expect(reports).toHaveLength(1)
  expect(await next.snapshot()).toMatchObject({
    status: 'present',
    receipts: [{ id: receipt.id, delivery: { attempts: 1, status: 'uploaded', report_id: receipt.id } }],
  })
})

test('a client killed during a repair reports it after the next start', async () => {
  const receipt = await start().begin('room')
  await flushRepairReceipts()
  const stages = ['elevation', 'lifecycle_lock', 'connect_scm'] as const
  // No `finish` follows, which is how a killed client leaves its receipt: steps without an
  // outcome.
  for (const stage of stages) receipt.progress({ operationId: OPERATION, stage, state: 'running' })
  await flushRepairReceipts()
  const next = start()
  // Two overlapping calls must still send a single report, as the comparison below also checks the
  // length of the list.
  await Promise.all([next.resume(), next.resume()])
  expect(reports).toMatchObject([
    {
      description: '自动诊断：组网服务修复（结果未确认）',
      network_history: {
        automatic_helper_repair: {
          steps: stages.map((stage) => ({ stage })),
          completion_observation: 'after_client_restart',
          assessment: { category: 'not_completed' },
        },
      },
    },
  ])
})

test('an upload that fails is repeated ever later, with the same report', async () => {
  platform = () => new Response('', { status: 500 })
  const store = start()
  await repair(store)
  await soon(async () => expect((await onlyReceipt()).delivery.last_status).toBe(500))
  const waits: number[] = []
  for (let attempt = 1; attempt <= 5; attempt++) {
    const { attempts, next_at } = (await onlyReceipt()).delivery
    expect([attempts, reports.length]).toEqual([attempt, attempt])
    // Rounding up absorbs the little time by which the faked clock may have moved since the wait
    // was set, for example while `vi.waitFor` was polling.
    waits.push(Math.ceil((next_at - Date.now()) / MINUTE))
    // One millisecond before `next_at` nothing may be sent. At `next_at` itself the next attempt
    // is due.
    vi.setSystemTime(next_at - 1)
    await store.resume()
    expect(reports).toHaveLength(attempt)
    vi.setSystemTime(next_at)
    await store.resume()
  }
  expect(waits).toEqual([1, 5, 15, 60, 60])
  // The set has one element only if all six reports are identical, so a retry must not collect its
  // evidence again or add newer data.
  expect(new Set(reports.map((report) => JSON.stringify(report))).size).toBe(1)
})

test('a platform that has had enough gets nothing for an hour', async () => {
  platform = () => new Response('', { status: 429 })
  const store = start()
  await repair(store)
  await soon(async () => expect((await onlyReceipt()).delivery.last_status).toBe(429))
  // The second repair has never been refused itself, but it has to wait too: the pause applies to
  // the platform, not to one receipt.
  await repair(store)
  await soon(async () => expect(await readdir(folder)).toHaveLength(2))
  vi.setSystemTime(Date.now() + 59 * MINUTE)
  await store.resume()
  expect(reports).toHaveLength(1)
  platform = accept
  vi.setSystemTime(Date.now() + MINUTE)
  await soon(async () => {
    await store.resume()
    // One refused report and, after the full hour, both waiting ones make three.
    expect(reports).toHaveLength(3)
  })
})

test.each([429, 500])(
  'a clock that was ahead when the platform said %i holds no report up',
  async (status) => {
    platform = () => new Response('', { status })
    const now = Date.now()
    vi.setSystemTime(now + DAY)
    const store = start()
    await repair(store)
    await soon(async () => expect((await onlyReceipt()).delivery.last_status).toBe(status))
    platform = accept
    vi.setSystemTime(now)
    // The next attempt was set by a clock one day ahead. Taken literally, it would block the
    // report for about a day after the correction, so the store has to send at once.
    await store.resume()
    expect((await onlyReceipt()).delivery.report_id).toBeTruthy()
  },
)

test('a report never travels under another account’s name', async () => {
  const sending = new Promise<AbortSignal>((resolve) => {
    // This request stays open until its signal is aborted, which leaves time to switch the account
    // in the middle of an upload.
    platform = (_id, signal) => {
      resolve(signal)
      return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
    }
  })
  const store = start()
  await repair(store)
  const signal = await sending
  // The attempt is saved before the report is sent. Otherwise a client that crashes while sending would forget it.
  expect((await onlyReceipt()).delivery.attempts).toBe(1)
  session = { id: 'online', token: '8' }
  // Nobody tells the store about the switch. It has to notice the new session and abort the
  // request by itself.
  await soon(() => expect(signal.aborted).toBe(true))
  platform = accept
  // The store now works for account 8, so the receipt of account 7 must stay unsent although the
  // platform would accept it.
  await store.resume()
  expect((await onlyReceipt()).delivery.report_id).toBeUndefined()
  expect(reports).toHaveLength(1)
})

test('keeps 32 receipts, those without a report first, and no file that is none', async () => {
  const store = start()
  platform = () => new Response('', { status: 500 })
  await (await store.begin('room')).finish({ ok: true, stage: 'handshake' })
  await soon(async () => expect((await onlyReceipt()).delivery.last_status).toBe(500))
  // A receipt that the store has written itself serves as the pattern, so the copies differ from
  // real ones only in the fields set below.
  const template = await onlyReceipt()
  await rm(path.join(folder, `${template.receipt.id}.json`))

  const id = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`
  for (let index = 0; index < 34; index++) {
    const receipt = { ...template.receipt, id: id(index), started_at: new Date(Date.now() - index * MINUTE) }
    const delivery = { ...template.delivery, report_id: index === 5 ? id(index) : undefined }
    await writeFile(
      path.join(folder, `${id(index)}.json`),
      JSON.stringify({ ...template, receipt, delivery }),
    )
  }
  // None of these three counts as a receipt: the first is broken JSON, the second has an id that
  // doesn't match its file name, and the third is nothing but spaces.
  for (const [index, text] of [`{"schema`, JSON.stringify(template), ' '.repeat(262_145)].entries())
    await writeFile(path.join(folder, `${id(100 + index)}.json`), text)
  await store.prune(path.join(root, '7'), '7')
  const left = await readdir(folder)
  // Of 34 receipts two must go: number 5, because it is already reported though fairly new, and
  // then number 33, the oldest. The 32 others and the three foreign files make 35.
  expect(left).toHaveLength(35)
  expect([id(5), id(33), id(32)].map((gone) => left.includes(`${gone}.json`))).toEqual([false, false, true])
  // One millisecond past seven days even the newest receipt is too old, reported or not. The
  // foreign files are still left alone.
  vi.setSystemTime(Date.now() + 7 * DAY + 1)
  await store.prune(path.join(root, '7'), '7')
  await expect(readdir(folder)).resolves.toHaveLength(3)
})

test('steps are counted for one operation, and the newest are kept', () => {
  const now = Date.now()
  const { receipt } = createReceipt('room', 'offline', {} as DiagnosticContext, now)
  const step = (more: object) =>
    ({ operationId: OPERATION, stage: 'elevation', state: 'running', ...more }) as RepairProgressEvent
  addStep(receipt, step({}), now)
  // No duration is given, so it is measured from the running step two seconds earlier. The next
  // step brings its own 7 ms, which win over the three seconds observed.
  addStep(receipt, step({ state: 'failed', errorCode: 5 }), now + 2000)
  addStep(receipt, step({ state: 'failed', elapsedMs: 7 }), now + 3000)
  // After the first step the receipt belongs to one operation. A step of another one, or with an
  // unknown stage or state, is refused.
  const strangers = [{ operationId: 'f'.repeat(32) }, { stage: 'client' }, { state: 'lost' }]
  for (const stranger of strangers) expect(addStep(receipt, step(stranger), now)).toBe(false)
  expect(receipt.steps.slice(1)).toMatchObject([
    { elapsed_ms: 2000, timing_source: 'client_observed', error_code: 5 },
    { elapsed_ms: 7, timing_source: 'native' },
  ])
  for (let count = 0; count < 130; count++) addStep(receipt, step({}), now)
  // The 3 accepted steps and 130 more exceed the limit of 128, so five are dropped and the flag
  // records it.
  expect([receipt.steps.length, receipt.steps_truncated]).toEqual([128, true])
})
