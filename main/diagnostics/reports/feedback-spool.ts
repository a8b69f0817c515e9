/*
 * Turns ratings and diagnostic signals into entries of an account's spool file. Each write
 * resolves the report owner first, projects the data with that owner's secrets, and then changes
 * the file inside the callback of `open`, where nothing is kept until `save` is called. Evidence
 * can take two steps: `enqueueEvidence` returns an id, and `completeEvidence` merges later data
 * into that entry. Delivery works on the same spool access.
 */
import { randomUUID } from 'node:crypto'
import type { LowRatingReport } from '../../../bridge'
import type { AccountStoreDeps } from '../context'
import { createFlushable } from '../operation-queue'
import { reportOwner, type ReportOwner } from '../report-owner'
import type { Fields } from '../shapes'
import { createFeedbackDelivery } from './spool/delivery'
import { feedbackProjection, signalProjection } from './spool/projection'
import { createSpoolAccess } from './spool/spool-access'
import {
  isRoomId,
  MAX_BYTES,
  MAX_ENTRIES,
  placeEntry,
  RETENTION_MS,
  type SignalKind,
} from './spool/spool-file'

const MAX_DELAY_MS = 90_000

export type FeedbackSpool = ReturnType<typeof createFeedbackSpool>

/**
 * Shared by all spools of the process, so that one flush covers the queue of each spool created.
 */
const spools = createFlushable()
export const flushFeedbackSpools = () => spools.flush()

/**
 * The wall clock can be set back or forward; the monotonic time still gives the true distance
 * between entries of one run.
 */
const frozenNow = () => ({
  frozen_at: new Date().toISOString(),
  frozen_monotonic_ms: performance.now(),
})

/**
 * Keeps evidence for the platform until it is delivered, in one file for each account. An entry is stored when
 * something happens. Later, all entries that are ready become one report, which is stored and sent until the platform
 * confirms it. No function here rejects.
 */
export function createFeedbackSpool(deps: AccountStoreDeps) {
  const { scope, context } = deps
  const access = createSpoolAccess(deps)
  const { open, read } = access
  const { resume, isOnItsWay } = createFeedbackDelivery(deps, access)
  spools.add(access.queue)

  const secretsOf = ({ session }: ReportOwner) => [...context().secrets(), session.token]

  return {
    async enqueue(rating: LowRatingReport, history: object): Promise<void> {
      const owner = reportOwner(deps)
      if (!owner) return
      // Frozen before `open`, so that waiting for the file doesn't shift the times.
      const frozen = { ...frozenNow(), history: feedbackProjection(history, secretsOf(owner)) }
      const text = JSON.stringify(rating)
      await open(owner.account, async ({ file, save }) => {
        // The same rating sent twice keeps only the first entry and its history. Signal entries
        // have no rating, so they never match.
        if (file.entries.some((entry) => JSON.stringify(entry.rating) === text)) return
        placeEntry(file, { id: randomUUID(), rating, ...frozen })
        await save()
      }).catch(() => {})
    },

    /** Returns the entry's id, with which more can be added within `delayMs`, or null if nothing was stored. */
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
      // The delay is held between 0 and 90 seconds: 75,000 stays as it is, 120,000 becomes 90,000,
      // and -5 becomes 0.
      const entry = {
        id,
        signal: { kind, id, room_id: roomId, data: signalProjection(data, secrets) },
        ready_at: Date.now() + Math.min(Math.max(delayMs, 0), MAX_DELAY_MS),
        ...frozenNow(),
        history: feedbackProjection(history, secrets),
      }
      return open(owner.account, async ({ file, save }) => {
        // The file is saved even if the entry wasn't placed. A null then tells the caller that
        // there is no entry to complete.
        const isPlaced = placeEntry(file, entry)
        await save()
        return isPlaced ? id : null
      }).catch(() => null)
    },

    /** Adds data to an entry. With `isReady`, the entry can be sent from now on. */
    async completeEvidence(id: string, more: Fields, historyAfter?: object, isReady = true): Promise<void> {
      const owner = reportOwner(deps)
      if (!owner) return
      const secrets = secretsOf(owner)
      const added = {
        ...signalProjection(more, secrets),
        ...(historyAfter && { after_history: feedbackProjection(historyAfter, secrets) }),
      }
      await open(owner.account, async ({ file, save }) => {
        // If the entry is gone, the index is -1 and the lookup gives undefined, so the check below
        // also covers that case.
        const index = file.entries.findIndex((entry) => entry.id === id)
        const entry = file.entries[index]
        if (!entry?.signal) return
        // The merge is shallow and new values win: `status: 'collecting'` becomes `'complete'`,
        // while `trigger` stays. If not ready, the entry keeps its old time and so still becomes
        // ready without a further call.
        const completed = {
          ...entry,
          signal: { ...entry.signal, data: { ...entry.signal.data, ...added } },
          ready_at: isReady ? Date.now() : entry.ready_at,
        }
        // An entry already on its way is left alone, and the completed data goes in under a new
        // id. Both carry the same `signal.id`.
        if (isOnItsWay(id, file)) placeEntry(file, { ...completed, id: randomUUID() })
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

    /** Removes the entries that are too old to be kept. */
    async prune(directory: string, key: string): Promise<void> {
      // Takes the directory and key from the caller, so it doesn't depend on who is signed in.
      // Without expired entries, nothing is written.
      await open({ directory, key }, async ({ hasExpired, save }) => {
        if (hasExpired) await save()
      }).catch(() => {})
    },

    resume,
  }
}
