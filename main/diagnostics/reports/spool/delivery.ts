import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { AccountStoreDeps, NetworkHistory } from '../../context'
import { postDiagnosticReport } from '../../post-report'
import { reportOwner, type ReportOwner } from '../../report-owner'
import type { Fields } from '../../shapes'
import { uploadDiagnosticReport } from '../upload'
import { applyAnswer } from './answer'
import { batchHistory, closeForReport, describeBatch, reducedReport } from './batch-report'
import type { SpoolAccess } from './spool-access'
import {
  createBatch,
  hasRoom,
  readBatchReport,
  type FeedbackEntry,
  type FeedbackSpoolFile,
} from './spool-file'

const RETRY_MS = 60_000
const BATCH_SPACING_MS = 900_000
const UPLOAD_LIMIT_MS = 20_000

/** Makes one report of all entries that are ready, stores it, and sends it until the platform confirms it. */
export function createFeedbackDelivery(deps: AccountStoreDeps, { open, read }: SpoolAccess) {
  const { context } = deps
  /** The ids of the entries whose report is being collected. */
  const collecting = new Set<string>()
  let isRunning = false

  /** Makes and stores the next report. Does nothing if no entry is ready or the last report is too recent. */
  async function stage(owner: ReportOwner, { entries, collect_after: collectAfter }: FeedbackSpoolFile) {
    const now = Date.now()
    const chosen = entries.filter(({ ready_at = 0 }) => ready_at <= now)
    if (now < collectAfter || chosen.length === 0) return
    const ids = chosen.map(({ id }) => id)
    for (const id of ids) collecting.add(id)
    await open(owner.account, async ({ file, save }) => {
      file.collect_after = now + BATCH_SPACING_MS
      file.next_at = now + RETRY_MS
      await save()
    })

    const reportId = randomUUID()
    const persist = (bytes: Buffer) =>
      open(owner.account, async ({ file, save }) => {
        // After a change of account, the report may contain data about the new account's network, so it isn't stored.
        if (!owner.isCurrent()) throw new Error('account_changed')
        const isChosen = ({ id }: FeedbackEntry) => ids.includes(id)
        if (file.entries.filter(isChosen).length < ids.length)
          throw new Error('evidence_expired_during_collection')
        file.batch = createBatch(reportId, ids, bytes, Date.now())
        // Checks the batch, because one that can't be read back would make the whole file invalid.
        await readBatchReport(file.batch)
        for (const entry of file.entries.filter(isChosen)) delete entry.history
        if (!hasRoom(file)) throw new Error('spool_quota')
        await save()
      })

    const closed = chosen.map(closeForReport)
    const description = describeBatch(closed)
    const history = batchHistory(closed, now)
    const delivery = { reportId, persist }
    // This isn't a whole `NetworkHistory`, but the report only copies its members.
    const networkHistory = () => history as Fields & NetworkHistory
    try {
      await uploadDiagnosticReport(description, { ...context(), networkHistory, delivery })
    } catch (failure) {
      if ((await read(owner.account)).batch) return
      const secrets = [...context().secrets(), owner.session.token]
      const report = await reducedReport({ id: reportId, description, history, failure, secrets }, context())
      await persist(await promisify(gzip)(JSON.stringify(report)))
    }
  }

  async function deliver(owner: ReportOwner) {
    const { account, session, isCurrent } = owner
    const file = await read(account)
    if (!isCurrent() || file.entries.length === 0 || Date.now() < file.next_at) return
    if (!file.batch) await stage(owner, file)
    const { batch } = await read(account)
    if (!batch || !isCurrent()) return

    const { apiOrigin, fetch } = context()
    const bytes = Buffer.from(batch.bytes, 'base64')
    const options = { apiOrigin, session, isCurrent, limitMs: UPLOAD_LIMIT_MS, fetch }
    const answer = await postDiagnosticReport(bytes, options).catch(() => null)
    await open(account, async ({ file: now, save }) => {
      if (now.batch?.id !== batch.id) return
      if (answer) await applyAnswer(now, now.batch, answer)
      else now.next_at = Date.now() + RETRY_MS
      await save()
    })
  }

  return {
    /** Whether the entry is already part of a report, so that nothing can be added to it. */
    isOnItsWay: (id: string, { batch }: FeedbackSpoolFile): boolean =>
      collecting.has(id) || Boolean(batch?.entry_ids.includes(id)),

    /** Makes and sends the next report if it is due. Never rejects. */
    async resume(): Promise<void> {
      if (isRunning) return
      isRunning = true
      try {
        const owner = reportOwner(deps)
        if (owner) await deliver(owner)
      } catch {
        // Reports that the platform hasn't confirmed are sent again later.
      } finally {
        collecting.clear()
        isRunning = false
      }
    },
  }
}
