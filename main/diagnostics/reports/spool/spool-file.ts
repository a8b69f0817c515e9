import { createHash } from 'node:crypto'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import type { LowRatingReport } from '../../../../bridge'
import { isRecord, isText } from '../../../ipc/read'
import type { AccountFolder } from '../../records/account-folder'
import type { Fields } from '../../shapes'

const FILE = 'feedback-diagnostics.json'
export const MAX_BYTES = 2_097_152
/** Entries can't fill the file beyond this. The rest is for the counters and the batch's id, which change later. */
const MAX_FILLED_BYTES = 2_096_128
export const MAX_ENTRIES = 8
export const RETENTION_MS = 86_400_000
const MAX_REPORT_BYTES = 6_291_456
const MAX_PAUSE_MS = 3_600_000
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

const SIGNAL_KINDS = ['quality_window', 'game_crash', 'join_failure', 'join_recovery', 'discovery'] as const
export type SignalKind = (typeof SIGNAL_KINDS)[number]

interface FrozenEntry {
  id: string
  frozen_at: string
  frozen_monotonic_ms: number
  /** When the entry can be sent. Until then, more data may be added. */
  ready_at?: number
  /** Missing once the entry is part of a batch, because the batch's report contains it. */
  history?: Fields
}
interface RatingEntry extends FrozenEntry {
  rating: LowRatingReport
  signal?: undefined
}
interface SignalEntry extends FrozenEntry {
  rating?: undefined
  /** Data that comes after the entry was put into a report makes another entry, which has the same `signal.id`. */
  signal: { kind: SignalKind; id: string; room_id: string; data: Fields }
}
export type FeedbackEntry = RatingEntry | SignalEntry

/** A finished report that the platform hasn't confirmed yet. */
export interface FeedbackBatch {
  id: string
  entry_ids: string[]
  /** The compressed report, in Base64. */
  bytes: string
  sha256: string
  attempts: number
  created_at: number
}

export interface FeedbackSpoolFile {
  schema_version: 1
  owner: string
  entries: FeedbackEntry[]
  /** The earliest time for the next upload. */
  next_at: number
  /** The earliest time for the next batch. */
  collect_after: number
  dropped: number
  expired: number
  batch?: FeedbackBatch
  last_status?: number
}

const emptyFile = (owner: string): FeedbackSpoolFile => ({
  schema_version: 1,
  owner,
  entries: [],
  next_at: 0,
  collect_after: 0,
  dropped: 0,
  expired: 0,
})

const isUuid = (id: unknown): id is string => isText(id) && UUID.test(id)
export const isRoomId = (id: unknown): id is string => isText(id) && /^\d{1,20}$/.test(id)

function isEntry(entry: unknown): entry is FeedbackEntry {
  if (!isRecord(entry) || !isUuid(entry.id) || Number.isNaN(Date.parse(String(entry.frozen_at)))) return false
  const { rating, signal } = entry
  if (isRecord(rating)) return Number.isSafeInteger(rating.ratingId) && Number.isSafeInteger(rating.roomId)
  return (
    isRecord(signal) &&
    SIGNAL_KINDS.some((kind) => kind === signal.kind) &&
    isRoomId(signal.room_id) &&
    isRecord(signal.data)
  )
}

const isBatch = (batch: unknown): batch is FeedbackBatch =>
  isRecord(batch) &&
  isUuid(batch.id) &&
  Array.isArray(batch.entry_ids) &&
  isText(batch.bytes) &&
  Number.isSafeInteger(batch.attempts)

function isSpoolFile(file: unknown, owner: string): file is FeedbackSpoolFile {
  if (!isRecord(file) || file.schema_version !== 1 || file.owner !== owner) return false
  const { entries, batch } = file
  const numbers = [file.next_at, file.collect_after, file.dropped, file.expired]
  return (
    Array.isArray(entries) &&
    entries.length <= MAX_ENTRIES &&
    entries.every(isEntry) &&
    (batch === undefined || isBatch(batch)) &&
    numbers.every((number) => Number.isFinite(number) && Number(number) >= 0)
  )
}

const unzip = (bytes: Buffer) => promisify(gunzip)(bytes, { maxOutputLength: MAX_REPORT_BYTES })
const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

/** Returns the report of a batch. Rejects if it isn't the one that was stored. */
export async function readBatchReport({ id, bytes: text, sha256: digest }: FeedbackBatch): Promise<Fields> {
  const bytes = Buffer.from(text, 'base64')
  const report: unknown = sha256(bytes) === digest && JSON.parse((await unzip(bytes)).toString())
  if (!isRecord(report) || report.report_id !== id) throw new Error('invalid_batch')
  return report
}

export const createBatch = (id: string, entryIds: string[], bytes: Buffer, now: number): FeedbackBatch => ({
  id,
  entry_ids: entryIds,
  bytes: bytes.toString('base64'),
  sha256: sha256(bytes),
  attempts: 0,
  created_at: now,
})

/** Removes entries that are too old. If one of them is in the batch, the whole batch is removed. */
function expire(file: FeedbackSpoolFile, now: number): boolean {
  const old = file.entries.filter(({ frozen_at }) => Math.abs(now - Date.parse(frozen_at)) > RETENTION_MS)
  if (old.length === 0) return false
  const ids = new Set(old.map(({ id }) => id))
  if (file.batch?.entry_ids.some((id) => ids.has(id))) {
    for (const id of file.batch.entry_ids) ids.add(id)
    delete file.batch
  }
  const left = file.entries.filter(({ id }) => !ids.has(id))
  file.expired += file.entries.length - left.length
  file.entries = left
  return true
}

/** Rejects if the file is damaged, too large, a link or another account's. The file then stays as it is. */
export async function readSpoolFile(folder: AccountFolder, owner: string, now: number) {
  const text = await folder.read(FILE, MAX_BYTES)
  const file: unknown = text === null ? emptyFile(owner) : JSON.parse(text)
  if (!isSpoolFile(file, owner)) throw new Error('invalid_spool')
  if (file.batch) await readBatchReport(file.batch)
  // If a time is further ahead than any pause, the system clock has been set back in the meantime, and the time counts
  // as due. If it were shortened to `MAX_PAUSE_MS` instead, each read would postpone it again.
  const orNow = (time: number) => (time > now + MAX_PAUSE_MS ? now : time)
  file.next_at = orNow(file.next_at)
  file.collect_after = orNow(file.collect_after)
  for (const entry of file.entries) if (entry.ready_at) entry.ready_at = orNow(entry.ready_at)
  return { file, hasExpired: expire(file, now) }
}

export async function writeSpoolFile(folder: AccountFolder, file: FeedbackSpoolFile): Promise<void> {
  const text = JSON.stringify(file)
  if (Buffer.byteLength(text) > MAX_BYTES) throw new Error('spool_quota')
  await folder.write(FILE, text)
}

export const hasRoom = (file: FeedbackSpoolFile): boolean =>
  file.entries.length <= MAX_ENTRIES && Buffer.byteLength(JSON.stringify(file)) <= MAX_FILLED_BYTES

/** Adds an entry, or replaces the one at `index`. Returns false, and counts the entry as dropped, if it doesn't fit. */
export function placeEntry(
  file: FeedbackSpoolFile,
  entry: FeedbackEntry,
  index = file.entries.length,
): boolean {
  const entries = file.entries.toSpliced(index, 1, entry)
  const fits = hasRoom({ ...file, entries })
  if (fits) file.entries = entries
  else file.dropped++
  return fits
}
