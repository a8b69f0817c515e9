/*
 * Tests the spool on real files in a temporary directory, with a fake platform that records the
 * reports it receives. The path is the same in most tests: an entry is queued, `resume` freezes
 * waiting entries into a batch, the batch is sent, and the file shows what is left. Calling
 * `start` again acts as a restart, because only the files carry over. `user`, `platform` and the
 * clock are changed midway to imitate a new login, an outage or a wrong clock.
 */
import { mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { gunzipSync, gzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LowRatingReport } from '../../../bridge'
import type { DiagnosticContext } from '../context'
import { createFeedbackSpool, flushFeedbackSpools } from './feedback-spool'
import type { FeedbackSpoolFile } from './spool/spool-file'
import { uploadDiagnosticReport } from './upload'

// The real collection would examine the machine. `beforeEach` gives the mock a small report
// instead.
vi.mock('./upload')

const SECOND = 1000
const MINUTE = 60_000
const HOUR = 3_600_000

let root: string
/** The id of the signed-in account, which is its token too. */
let user: string
/** How the platform answers a report, and the reports that it has received. */
let platform: (id: string, signal: AbortSignal) => Response | Promise<Response>
let reports: Record<string, any>[]

const accept = (id: string) => Response.json({ id }, { status: 201 })
const fileOf = (key: string) => path.join(root, key, 'feedback-diagnostics.json')
const read = async (key = '7'): Promise<FeedbackSpoolFile> => JSON.parse(await readFile(fileOf(key), 'utf8'))
/**
 * Moves only the clock. No timer fires, so nothing is sent until a test calls `resume`.
 */
const pass = (ms: number) => vi.setSystemTime(Date.now() + ms)

/** Starts a new client on the files that the previous one has left. */
function start() {
  const spool = createFeedbackSpool({
    // Read anew at each call, so assigning `user` is enough to switch the account under a running
    // spool.
    scope: () => ({ directory: path.join(root, user), key: user }),
    scopeExists: () => true,
    context: () => context as unknown as DiagnosticContext,
  })
  const context = {
    version: '1.0.0',
    apiOrigin: 'https://api',
    secrets: () => ['hunter2'],
    session: () => ({ id: 'online', token: user }),
    persistentHistory: spool.snapshot,
    helperService: { logPaths: { helper: path.join(root, 'helper.log'), netcore: '' } },
    // Unpacks the body as the platform would, and records it before answering. Refused and failed
    // attempts are therefore in `reports` too.
    async fetch(_url: string, { body, signal }: RequestInit) {
      const report = JSON.parse(gunzipSync(body as Buffer).toString())
      reports.push(report)
      return platform(report.report_id, signal!)
    },
  }
  return spool
}
type Spool = ReturnType<typeof start>

const fail = (spool: Spool, more = {}) => spool.enqueueEvidence('join_failure', '5', { rung: 2, ...more }, {})
const rating = { ratingId: 1, roomId: 5, score: 1, linkMode: 'p2p' } as LowRatingReport

beforeEach(async () => {
  // Only `Date` is faked. The tests do real file work, and faked timers could leave it waiting
  // forever.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-05-01T10:00:00Z') })
  root = await mkdtemp(path.join(tmpdir(), 'vostrala-spool-'))
  user = '7'
  reports = []
  platform = accept
  vi.mocked(uploadDiagnosticReport).mockImplementation(async (description, context) => {
    // The spool passes the id and a place to put the bytes.
    const { reportId, persist } = context.delivery!
    // The real upload also reads the spool. The read would hang if the spool's queue waited for the upload to end.
    const feedback = await context.persistentHistory()
    const report = { report_id: reportId, description, feedback, network_history: context.networkHistory() }
    // The mock stores the report but sends nothing. Whatever arrives at `fetch` was sent by the
    // spool itself.
    await persist(gzipSync(JSON.stringify(report)))
    return { id: reportId, warnings: [] }
  })
})
afterEach(async () => {
  vi.useRealTimers()
  // Comes before the removal, so that pending work on the files doesn't meet a deleted directory.
  await flushFeedbackSpools()
  await rm(root, { recursive: true })
})

test('what happened goes out as one report, once', async () => {
  const spool = start()
  // The node lost 10 of 40 packets, which gives the 25 percent below. The anchor has no received
  // count, so it must be counted as an invalid sample and not as a loss.
  const quality = { node: { sent: 40, received: 30, loss_pct: 25, p95_ms: 90 }, anchor: { sent: 3 } }
  await Promise.all([
    fail(spool, { message: 'free text', at: new Date().toISOString(), note: 'of hunter2' }),
    spool.enqueue(rating, { samples: [{ at: 'then', quality }] }),
    spool.enqueue({ ...rating }, {}),
  ])
  // Three calls leave two entries, because both ratings have the same `ratingId`.
  expect((await read()).entries).toHaveLength(2)
  // Two calls at once must share one delivery; the single report below proves it.
  await Promise.all([spool.resume(), spool.resume()])
  expect(reports).toMatchObject([
    {
      description: '自动诊断：评价反馈',
      feedback: { status: 'present', pending: 2, awaiting_ready: false },
      network_history: {
        automatic_rating: rating,
        automatic_ratings: [
          {
            quality_summary: {
              link_mode: 'p2p',
              node: { valid_sample_n: 1, max_snapshot_loss_pct: 25, latest: { at: 'then', rtt_ms: null } },
              anchor: { valid_sample_n: 0, invalid_sample_n: 1, latest: null },
            },
          },
        ],
        automatic_events: [{ signal: { kind: 'join_failure', room_id: '5' } }],
        automatic_failure: { rung: 2, note: 'of [REDACTED]' },
      },
    },
  ])
  // The free text of `message` is left out entirely, whereas `note` above is kept with the secret
  // replaced.
  expect(JSON.stringify(reports)).not.toContain('free text')
  expect(await read()).toMatchObject({ entries: [], dropped: 0, last_status: 201 })

  await fail(spool)
  // A new report may follow the last one after 15 minutes: at 14 nothing goes out, and one minute
  // later it does.
  pass(14 * MINUTE)
  await spool.resume()
  expect(reports).toHaveLength(1)
  pass(MINUTE)
  await spool.resume()
  expect(reports[1]).toMatchObject({ description: '自动诊断：组网失败' })
})

test('a report outlives a platform that is down and a restart, and is repeated ever later', async () => {
  platform = () => Promise.reject(new Error('offline'))
  const spool = start()
  await fail(spool)
  await spool.resume()
  expect((await read()).next_at - Date.now()).toBe(MINUTE)

  // The new spool knows about the failed attempt only from the file.
  const next = start()
  platform = () => new Response('<html>', { status: 500 })
  const waits: number[] = []
  for (let attempt = 0; attempt < 6; attempt++) {
    const { next_at } = await read()
    // One millisecond early nothing may be sent, so the count still stands at the earlier
    // attempts: the one before the restart and one for each finished round.
    vi.setSystemTime(next_at - 1)
    await next.resume()
    expect(reports).toHaveLength(attempt + 1)
    vi.setSystemTime(next_at)
    await next.resume()
    waits.push(((await read()).next_at - Date.now()) / MINUTE)
  }
  // With the minute from before the restart, the waits are 1, 1, 2, 4, 8, 15 and 15: they double
  // from the third failure on and stop growing at 15.
  expect(waits).toEqual([1, 2, 4, 8, 15, 15])
  // All seven attempts are the same, id included. The report is frozen once and not collected
  // again for a retry.
  expect(new Set(reports.map((report) => JSON.stringify(report))).size).toBe(1)
})

const refusal = (status: number, code = '', headers = {}) =>
  Response.json({ error: { code } }, { status, headers })
// A 202 and a success with another id both count as not delivered. `Retry-After` is in seconds:
// 120 gives two minutes, but 7200 is cut from two hours to one.
test.each([
  ['not yet', () => refusal(202), MINUTE],
  ['another id', () => Response.json({ id: 'another' }), MINUTE],
  ['a changed login', () => refusal(409, 'login_changed'), MINUTE],
  ['too many', () => refusal(429), HOUR],
  ['too many, for two minutes', () => refusal(429, '', { 'Retry-After': '120' }), 2 * MINUTE],
  ['too many, for two hours', () => refusal(429, '', { 'Retry-After': '7200' }), HOUR],
])('the platform says: %s', async (_case, answer, wait) => {
  platform = answer
  const spool = start()
  await fail(spool)
  await spool.resume()
  const { next_at, batch } = await read()
  // The batch stays in the file under the id that was sent, which lets the platform recognise the
  // repeat.
  expect([next_at - Date.now(), batch!.id]).toEqual([wait, reports[0]!.report_id])
  platform = accept
  pass(wait)
  await spool.resume()
  expect(reports[1]).toEqual(reports[0])
  expect((await read()).entries).toEqual([])
})

test('a report whose id the platform has given up comes again under another', async () => {
  // The status is 409, as for a changed login above, but this code ends the use of the id. The
  // cause must therefore be read from the code and not from the status.
  platform = () => refusal(409, 'diagnostic_upload_expired')
  const spool = start()
  await fail(spool)
  await spool.resume()
  platform = accept
  pass(MINUTE)
  await spool.resume()
  const [first, second] = reports
  expect(second!.report_id).not.toBe(first!.report_id)
  // Only the id differs; the contents stay frozen.
  expect({ ...second, report_id: first!.report_id }).toEqual(first)
  expect((await read()).batch).toBeUndefined()
})

test('nothing of one account travels under another', async () => {
  // Resolves once the request is under way. The request then hangs until its signal is aborted.
  const sending = new Promise<AbortSignal>((resolve) => {
    platform = (_id, signal) => {
      resolve(signal)
      return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
    }
  })
  const spool = start()
  await fail(spool)
  const resumed = spool.resume()
  const signal = await sending
  // Nothing tells the spool about the switch. It has to notice by itself and abort the request, or
  // `resumed` would never settle.
  user = '8'
  await resumed
  expect(signal.aborted).toBe(true)
  expect((await read('7')).next_at - Date.now()).toBe(MINUTE)

  platform = accept
  // The report of account 7 is long due by now, yet a `resume` for account 8 must not touch it.
  pass(HOUR)
  await spool.resume()
  expect([reports.length, await spool.snapshot()]).toMatchObject([1, { pending: 0 }])
  // Now the account changes while a report is being collected. This report must not be sent for the other account.
  await fail(spool)
  // The switch happens inside the collection, before anything was persisted.
  vi.mocked(uploadDiagnosticReport).mockImplementationOnce(async () => {
    user = '7'
    throw new Error('账号已切换，请重新上传')
  })
  await spool.resume()
  // Account 8 is left without a batch and nothing more was sent. Back on account 7, the next
  // `resume` delivers its old report.
  expect([(await read('8')).batch, reports.length]).toEqual([undefined, 1])
  await spool.resume()
  expect([(await read('7')).entries, reports.length]).toEqual([[], 2])
})

test('holds eight entries, and none for longer than a day', async () => {
  const spool = start()
  platform = () => refusal(503)
  await fail(spool)
  await spool.resume()
  pass(HOUR)
  // One entry already waits in the refused batch, so seven of these eight fit. The last gets null
  // and is counted as dropped.
  const placed = await Promise.all(Array.from({ length: 8 }, () => fail(spool)))
  expect(placed.filter(Boolean)).toHaveLength(7)
  expect(await spool.snapshot()).toMatchObject({ pending: 8, dropped: 1, awaiting_ready: true })

  // Only the entry in the batch is too old now. The batch is removed with it.
  pass(23 * HOUR + 1)
  // The first entry is now a day and a millisecond old, the other seven an hour less.
  await spool.prune(path.join(root, '7'), '7')
  expect(await read()).toMatchObject({ entries: { length: 7 }, expired: 1 })
  expect((await read()).batch).toBeUndefined()

  // With nothing to remove, the file isn't written again, and an account without a file doesn't
  // get a directory.
  const { mtimeMs } = await stat(fileOf('7'))
  await spool.prune(path.join(root, '7'), '7')
  expect((await stat(fileOf('7'))).mtimeMs).toBe(mtimeMs)
  await spool.prune(path.join(root, '9'), '9')
  await expect(stat(path.join(root, '9'))).rejects.toThrow('ENOENT')
})

test('a clock that was a year ahead holds nothing up once it is right again', async () => {
  platform = () => refusal(503)
  const spool = start()
  // Every time that is stored next lies a year ahead once the clock is right. Trusting it would
  // block the spool for that year.
  pass(365 * 24 * HOUR)
  await fail(spool)
  await spool.resume()
  pass(-365 * 24 * HOUR)
  platform = accept
  await fail(spool)
  pass(HOUR)
  await spool.resume()
  expect(reports).toHaveLength(2)
  expect((await read()).entries).toEqual([])
})

test('a clock that was half a day ahead delays neither a report nor what waits for one', async () => {
  platform = () => refusal(503)
  const spool = start()
  pass(12 * HOUR)
  await fail(spool)
  await spool.resume()
  // Queued after the first batch was frozen, so it can't join it and has to wait for a report of
  // its own.
  await fail(spool, { rung: 3 })
  pass(-12 * HOUR)
  platform = accept
  await spool.resume()
  pass(2 * MINUTE)
  await spool.resume()
  // The first 2 is the refused attempt and the second its repeat, sent as soon as the clock is
  // right. The waiting entry follows two minutes later, not twelve hours.
  expect(reports.map(({ network_history }) => network_history.automatic_failure.rung)).toEqual([2, 2, 3])
})

test('an entry waits for what is to be added, and takes no addition once it is on its way', async () => {
  const spool = start()
  // The entry may wait 75 seconds for its second half before it is sent without it.
  const open = () => spool.enqueueEvidence('quality_window', '5', { status: 'collecting' }, {}, 75 * SECOND)
  const windows = () => reports.at(-1)!.network_history.automatic_quality_windows
  const id = (await open())!
  await fail(spool)
  pass(30 * SECOND)
  // The false marks this as a partial addition: the data is stored, but the entry goes on waiting.
  await spool.completeEvidence(id, { helper_before: 'fine' }, undefined, false)
  await spool.resume()
  // At 30 seconds only the failed join is sent.
  expect(windows()).toEqual([])
  pass(15 * MINUTE)
  const persist = vi.mocked(uploadDiagnosticReport).getMockImplementation()!
  // Completes the entry while its report is being collected. That report was already fixed with
  // the incomplete data, so the addition must not change it.
  vi.mocked(uploadDiagnosticReport).mockImplementationOnce(async (...args) => {
    await spool.completeEvidence(id, { status: 'complete' }, { scope: 'room' })
    return persist(...args)
  })
  await spool.resume()
  const reason = 'post_window_not_finalized'
  expect(windows()).toMatchObject([
    { signal: { data: { status: 'incomplete', reason, helper_before: 'fine' } } },
  ])
  pass(15 * MINUTE)
  await spool.resume()
  // The late addition isn't lost. It goes out in the next report under the same id, merged with
  // the earlier `helper_before`.
  expect(windows()).toMatchObject([
    { signal: { id, data: { status: 'complete', helper_before: 'fine', after_history: { scope: 'room' } } } },
  ])
})

test('a machine that can’t be looked at still sends what was frozen, with the newest log lines', async () => {
  await writeFile(path.join(root, 'helper.log'), 'token=abcdef\nlistens')
  // Every collection fails before it can persist anything, so the spool has to build a smaller
  // report from its entries and the local logs.
  vi.mocked(uploadDiagnosticReport).mockRejectedValue(new Error('已有诊断信息正在上传'))
  const spool = start()
  await fail(spool)
  await spool.resume()
  expect(reports).toMatchObject([
    {
      schema_version: 1,
      description: '自动诊断：组网失败',
      network_history: { automatic_failure: { rung: 2 } },
      helper: {
        collection_error: '已有诊断信息正在上传',
        scope: 'frozen_feedback_metadata_with_local_logs',
        logs: [{ source: 'helper', text: 'token=[REDACTED]\nlistens' }],
      },
    },
  ])
})

/** A batch whose report has another id than the batch. */
const strangeBatch = {
  id: '00000000-0000-4000-8000-000000000000',
  entry_ids: [],
  bytes: gzipSync('{"report_id":"another"}').toString('base64'),
  attempts: 0,
}
// All but the first are still valid JSON, so parsing alone wouldn't stop them. The second is only
// padded with spaces beyond the size limit.
test.each([
  ['cut short', (text: string) => text.slice(0, -5)],
  ['too large', (text: string) => text + ' '.repeat(2_097_152)],
  ['another account’s', (text: string) => text.replace('"owner":"7"', '"owner":"8"')],
  ['with an unknown entry', (text: string) => text.replace('join_failure', 'failure')],
  ['with a foreign batch', (text: string) => JSON.stringify({ ...JSON.parse(text), batch: strangeBatch })],
])('a file that is %s stays as it is, and nothing of it is sent', async (_case, spoil) => {
  const spool = start()
  await fail(spool)
  const spoilt = spoil(await readFile(fileOf('7'), 'utf8'))
  await writeFile(fileOf('7'), spoilt)
  // Null tells the caller that nothing was queued. Starting an empty file instead would destroy
  // the contents.
  expect(await fail(spool)).toBeNull()
  await spool.resume()
  // The entry would have expired by now, but even `prune` must not rewrite a file that it can't
  // accept.
  pass(25 * HOUR)
  await spool.prune(path.join(root, '7'), '7')
  expect(await spool.snapshot()).toEqual({ status: 'unavailable' })
  expect(reports).toEqual([])
  expect(await readFile(fileOf('7'), 'utf8')).toBe(spoilt)
})

// On Windows only some users may create symbolic links.
test.skipIf(process.platform === 'win32')('a link is neither followed nor replaced', async () => {
  const elsewhere = path.join(root, 'elsewhere.json')
  await fail(start())
  // The copy is a valid file of account 7, so only the link can be the reason for the refusal.
  await writeFile(elsewhere, await readFile(fileOf('7')))
  await mkdir(path.join(root, '8'))
  await symlink(elsewhere, fileOf('8'))
  await rm(fileOf('7'))
  await symlink(elsewhere, fileOf('7'))
  const before = await readFile(elsewhere, 'utf8')
  const spool = start()
  expect(await fail(spool)).toBeNull()
  await spool.resume()
  expect([reports, await readFile(elsewhere, 'utf8')]).toEqual([[], before])
})
