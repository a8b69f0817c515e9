import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { LowRatingReport } from '../../../bridge'
import type { AccountScope, AccountStoreDeps, Fields, NetworkHistory } from '../context'
import { postDiagnosticReport } from '../post-report'
import { openAccountFolder } from '../records/account-folder'
import { createFlushable, createOperationQueue } from '../records/operation-queue'
import { reportOwner, type ReportOwner } from '../report-owner'
import { applyAnswer } from './spool/answer'
import { batchHistory, closeForReport, describeBatch, reducedReport } from './spool/batch-report'
import { feedbackProjection, signalProjection } from './spool/projection'
import {
  createBatch,
  hasRoom,
  isRoomId,
  MAX_BYTES,
  MAX_ENTRIES,
  placeEntry,
  readBatchReport,
  readSpoolFile,
  RETENTION_MS,
  writeSpoolFile,
  type FeedbackEntry,
  type FeedbackSpoolFile,
  type SignalKind,
} from './spool/spool-file'
import { uploadDiagnosticReport } from './upload'

const RETRY_MS = 60_000
const BATCH_SPACING_MS = 900_000
const MAX_DELAY_MS = 90_000
const UPLOAD_LIMIT_MS = 20_000

interface OpenSpool {
  file: FeedbackSpoolFile
  hasExpired: boolean
  save: () => Promise<void>
}

export type FeedbackSpool = ReturnType<typeof createFeedbackSpool>

const spools = createFlushable()
export const flushFeedbackSpools = () => spools.flush()

const frozenNow = () => ({
  frozen_at: new Date().toISOString(),
  frozen_monotonic_ms: performance.now(),
})

/**
 * Keeps what is worth telling the platform until it has it, for each account in a file of its own. Entries are frozen
 * when something happens; later those that are ready become one report, which is stored and sent until it is confirmed.
 * Nothing here rejects.
 */
export function createFeedbackSpool(deps: AccountStoreDeps) {
  const { scope, isSavedAccount, context } = deps
  const queue = createOperationQueue()
  /** The entries of the report that is being collected. */
  const freezing = new Set<string>()
  let isUploading = false
  spools.add(queue)

  /** For one read and one write. A report being collected asks for the snapshot, and would wait here for itself. */
  const open = <Result>(
    { directory, key }: AccountScope,
    use: (spool: OpenSpool) => Promise<Result> | Result,
  ) =>
    queue.run(async () => {
      // Or the folder of an account that was removed meanwhile would come back.
      const checkAccount = () => {
        if (!isSavedAccount(key)) throw new Error('scope_removed')
      }
      checkAccount()
      const folder = await openAccountFolder(directory, 'unsafe_scope')
      const { file, hasExpired } = await readSpoolFile(folder, key, Date.now())
      const save = () => {
        checkAccount()
        return writeSpoolFile(folder, file)
      }
      return use({ file, hasExpired, save })
    })
  const read = (account: AccountScope) => open(account, ({ file }) => file)

  const secretsOf = ({ session }: ReportOwner) => [...context().secrets, session.token]

  /** Makes the report of what is ready and stores it; nothing when nothing is due. */
  async function stage(owner: ReportOwner, { entries, collect_after: collectAfter }: FeedbackSpoolFile) {
    const now = Date.now()
    const chosen = entries.filter(({ ready_at = 0 }) => ready_at <= now)
    if (now < collectAfter || chosen.length === 0) return
    const ids = chosen.map(({ id }) => id)
    for (const id of ids) freezing.add(id)
    await open(owner.account, async ({ file, save }) => {
      file.collect_after = now + BATCH_SPACING_MS
      file.next_at = now + RETRY_MS
      await save()
    })

    const reportId = randomUUID()
    const persist = (bytes: Buffer) =>
      open(owner.account, async ({ file, save }) => {
        // What was gathered since the change tells of the next account's network.
        if (!owner.isCurrent()) throw new Error('account_changed')
        const isChosen = ({ id }: FeedbackEntry) => ids.includes(id)
        if (file.entries.filter(isChosen).length < ids.length)
          throw new Error('evidence_expired_during_collection')
        file.batch = createBatch(reportId, ids, bytes, Date.now())
        // One that can't be read back would make the whole file invalid.
        await readBatchReport(file.batch)
        for (const entry of file.entries.filter(isChosen)) delete entry.history
        if (!hasRoom(file)) throw new Error('spool_quota')
        await save()
      })

    const closed = chosen.map(closeForReport)
    const description = describeBatch(closed)
    const history = batchHistory(closed, now)
    const delivery = { reportId, persist, stageOnly: true } as const
    // The report takes this record over as it is.
    const networkHistory = () => history as Fields & NetworkHistory
    try {
      await uploadDiagnosticReport(description, { ...context(), networkHistory, delivery })
    } catch (failure) {
      if ((await read(owner.account)).batch) return
      const secrets = secretsOf(owner)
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
    const delivery = { apiOrigin, session, isCurrent, limitMs: UPLOAD_LIMIT_MS, fetch }
    const answer = await postDiagnosticReport(bytes, delivery).catch(() => null)
    await open(account, async ({ file: now, save }) => {
      if (now.batch?.id !== batch.id) return
      if (answer) await applyAnswer(now, now.batch, answer)
      else now.next_at = Date.now() + RETRY_MS
      await save()
    })
  }

  return {
    async enqueue(rating: LowRatingReport, history: object): Promise<void> {
      const owner = reportOwner(deps)
      if (!owner) return
      const frozen = { ...frozenNow(), history: feedbackProjection(history, secretsOf(owner)) }
      const text = JSON.stringify(rating)
      await open(owner.account, async ({ file, save }) => {
        if (file.entries.some((entry) => JSON.stringify(entry.rating) === text)) return
        placeEntry(file, { id: randomUUID(), rating, ...frozen })
        await save()
      }).catch(() => {})
    },

    /** Gives the entry's id, for what is to be added within `delayMs`; null when nothing was stored. */
    async enqueueEvidence(
      kind: SignalKind,
      roomId: string,
      data: Fields,
      history: object,
      delayMs = 0,
    ): Promise<string | null> {
      const owner = reportOwner(deps)
      if (!owner || !isRoomId(roomId)) return null
      const secrets = secretsOf(owner)
      const id = randomUUID()
      const entry = {
        id,
        signal: { kind, id, room_id: roomId, data: signalProjection(data, secrets) },
        ready_at: Date.now() + Math.min(Math.max(delayMs, 0), MAX_DELAY_MS),
        ...frozenNow(),
        history: feedbackProjection(history, secrets),
      }
      return open(owner.account, async ({ file, save }) => {
        const isPlaced = placeEntry(file, entry)
        await save()
        return isPlaced ? id : null
      }).catch(() => null)
    },

    /** Adds what became known later. `isReady` lets the entry go at once. */
    async completeEvidence(id: string, more: Fields, historyAfter?: object, isReady = true): Promise<void> {
      const owner = reportOwner(deps)
      if (!owner) return
      const secrets = secretsOf(owner)
      const added = {
        ...signalProjection(more, secrets),
        ...(historyAfter && { after_history: feedbackProjection(historyAfter, secrets) }),
      }
      await open(owner.account, async ({ file, save }) => {
        const index = file.entries.findIndex((entry) => entry.id === id)
        const entry = file.entries[index]
        if (!entry?.signal) return
        const completed = {
          ...entry,
          signal: { ...entry.signal, data: { ...entry.signal.data, ...added } },
          ready_at: isReady ? Date.now() : entry.ready_at,
        }
        const isOnItsWay = freezing.has(id) || file.batch?.entry_ids.includes(id)
        if (isOnItsWay) placeEntry(file, { ...completed, id: randomUUID() })
        else placeEntry(file, completed, index)
        await save()
      }).catch(() => {})
    },

    async snapshot(): Promise<Fields> {
      const account = scope()
      const file = account && (await read(account).catch(() => null))
      if (!file) return { status: 'unavailable' }
      return {
        status: 'present',
        scope: 'current_account',
        pending: file.entries.length,
        dropped: file.dropped,
        expired: file.expired,
        max_records: MAX_ENTRIES,
        max_bytes: MAX_BYTES,
        retention_ms: RETENTION_MS,
        awaiting_ready: file.batch !== undefined,
        last_status: file.last_status ?? null,
      }
    },

    /** Removes what has grown too old. */
    async prune(directory: string, key: string): Promise<void> {
      await open({ directory, key }, async ({ hasExpired, save }) => {
        if (hasExpired) await save()
      }).catch(() => {})
    },

    /** Sends what is due, one report at a time. */
    async resume(): Promise<void> {
      if (isUploading) return
      isUploading = true
      try {
        const owner = reportOwner(deps)
        if (owner) await deliver(owner)
      } catch {
        // What isn't confirmed is sent again when its time comes.
      } finally {
        freezing.clear()
        isUploading = false
      }
    },
  }
}
