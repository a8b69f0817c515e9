import { randomUUID } from 'node:crypto'
import { withinLimit } from '../../system/time-limit'
import type { AccountStoreDeps } from '../context'
import { createFlushable, createOperationQueue } from '../operation-queue'
import type { AccountScope, Fields } from '../shapes'
import { openAccountFolder, type AccountFolder } from './account-folder'
import {
  historyBeforeFailure,
  journalEventFields,
  lastEvents,
  MAX_BYTES,
  MAX_INCIDENTS,
  readErrorClass,
  readIncidents,
  readReportId,
  readRoomId,
  removeJournalFile,
  RETENTION_MS,
  writeJournalFile,
  type DiagnosticIncident,
  type IncidentJournalFile,
  type JournalEvent,
  type StoredIncidents,
} from './journal-file'

/** Failures come in bursts, so they may only fill a part of the queue. The rest is for entries that come only once. */
const MAX_QUEUED_FOR_FAILURES = 16
const MAX_QUEUED = 64
const SNAPSHOT_LIMIT_MS = 1500

type IncidentKind = 'failure' | 'recovered' | 'uploaded' | 'repair'

interface Entry {
  kind: IncidentKind
  at: string
  room: string | null
  errorClass: string
  event: JournalEvent
  history: JournalEvent[]
  /** How many equal failures this entry stands for. */
  count: number
  /** `incidentId`, `reportId` and `isRecovery` belong to entries of the kind `uploaded`. */
  incidentId: unknown
  reportId: string | undefined
  isRecovery: boolean
}

/** If the journal couldn't be read, this has only the status and sometimes the reason. */
export interface IncidentJournalSnapshot extends Partial<IncidentJournalFile> {
  status: 'present' | 'unavailable'
  reason?: 'journal_busy' | 'journal_read_timeout'
  retention_ms?: number
  max_incidents?: number
  max_bytes?: number
}

export type IncidentJournal = ReturnType<typeof createIncidentJournal>

const journals = createFlushable()
export const flushIncidentJournals = journals.flush

function findIncident(incidents: DiagnosticIncident[], { kind, room, incidentId }: Entry) {
  return incidents.findLast((incident) => {
    const isMeant =
      kind === 'uploaded'
        ? incidentId === undefined || incident.id === incidentId
        : incident.status === 'open'
    return isMeant && (room === null || incident.room_id === room)
  })
}

const openIncident = ({ at, room }: Entry): DiagnosticIncident => ({
  id: randomUUID(),
  first_at: at,
  last_at: at,
  room_id: room,
  error_class: '',
  status: 'open',
  failure_count: 0,
  events: [],
  first_failure: [],
})

function addEvent(incident: DiagnosticIncident, { kind, at, event, count }: Entry) {
  const last = incident.events.at(-1)
  if (kind === 'failure' && last?.kind === 'failure' && last.error_class === event.error_class) {
    last.first_at ??= last.at ?? null
    last.at = at
    last.count = Number(last.count ?? 1) + count
    return
  }
  incident.events.push({ ...event, at, kind, ...(kind === 'failure' && { count }) })
  incident.events = lastEvents(incident.events)
}

function addToIncident(incident: DiagnosticIncident, entry: Entry) {
  incident.last_at = entry.at
  if (entry.kind === 'failure') {
    incident.failure_count += entry.count
    incident.error_class = entry.errorClass
    if (incident.first_failure.length === 0) incident.first_failure = entry.history
  }
  if (entry.kind === 'recovered') incident.status = 'recovered'
  if (entry.kind === 'uploaded' && entry.reportId)
    incident[entry.isRecovery ? 'recovery_report_id' : 'failure_report_id'] = entry.reportId
  addEvent(incident, entry)
}

/**
 * Keeps a record of failed joins, how they ended, and the helper's repairs, for a day and for each account. The record
 * is on the disk, so that a failure can still be reported after a restart.
 */
export function createIncidentJournal(
  { scope, scopeExists }: Pick<AccountStoreDeps, 'scope' | 'scopeExists'>,
  now: () => number = Date.now,
) {
  const queue = createOperationQueue()
  const pendingFailures = new Map<string, { entry: Entry; written: Promise<string | null> }>()
  let dropped = 0
  journals.add(queue)

  async function open(directory: string): Promise<StoredIncidents & { folder: AccountFolder }> {
    const folder = await openAccountFolder(directory, 'unsafe diagnostic directory')
    const stored = await readIncidents(folder, now())
    if (stored.hasSurplus) {
      const { incidents } = stored
      if (incidents.length === 0) await removeJournalFile(folder)
      else await writeJournalFile(folder, { schema_version: 1, incidents, dropped })
    }
    return { ...stored, folder }
  }

  async function write({ directory, key }: AccountScope, entry: Entry): Promise<string | null> {
    const { folder, incidents } = await open(directory)
    let incident = findIncident(incidents, entry)
    if (!incident) {
      if (entry.kind === 'recovered' || entry.kind === 'uploaded') return null
      incident = openIncident(entry)
      incidents.push(incident)
    }
    addToIncident(incident, entry)

    const file: IncidentJournalFile = {
      schema_version: 1,
      incidents: incidents.slice(-MAX_INCIDENTS),
      dropped,
    }
    while (Buffer.byteLength(JSON.stringify(file)) > MAX_BYTES) {
      if (file.incidents.length === 1) return null
      file.incidents.shift()
      file.dropped = ++dropped
    }
    // The account may have been removed meanwhile. Writing would create its folder again.
    if (!scopeExists(key)) return null
    await writeJournalFile(folder, file)
    return incident.id
  }

  return {
    /** Returns the incident's id, or null if nothing was written. `history` is the network's history. Never rejects. */
    async record(kind: IncidentKind, fields: Fields, history?: unknown): Promise<string | null> {
      const account = scope()
      if (!account) return null
      const room = readRoomId(fields.room_id)
      const errorClass = readErrorClass(fields.error_class)
      const key = `${account.key}:${room}:${errorClass}`
      const pending = kind === 'failure' && pendingFailures.get(key)
      if (pending) {
        pending.entry.count++
        return pending.written
      }
      if (queue.length() >= (kind === 'failure' ? MAX_QUEUED_FOR_FAILURES : MAX_QUEUED)) {
        dropped++
        return null
      }
      const entry: Entry = {
        kind,
        at: new Date(now()).toISOString(),
        room,
        errorClass,
        event: journalEventFields(fields),
        history: historyBeforeFailure(history),
        count: 1,
        incidentId: fields.incident_id,
        reportId: readReportId(fields.report_id),
        isRecovery: fields.recovery === true,
      }
      const written = queue
        .run(() => {
          if (kind === 'failure') pendingFailures.delete(key)
          return write(account, entry)
        })
        .catch(() => null)
      if (kind === 'failure') pendingFailures.set(key, { entry, written })
      return written
    },

    async snapshot(): Promise<IncidentJournalSnapshot> {
      const account = scope()
      if (!account) return { status: 'unavailable' }
      if (queue.length() >= MAX_QUEUED) return { status: 'unavailable', reason: 'journal_busy' }
      const reading = queue
        .run(() => open(account.directory))
        .then(
          ({ status, incidents }): IncidentJournalSnapshot => ({
            status,
            schema_version: 1,
            retention_ms: RETENTION_MS,
            max_incidents: MAX_INCIDENTS,
            max_bytes: MAX_BYTES,
            dropped,
            incidents,
          }),
          () => ({ status: 'unavailable' as const }),
        )
      return withinLimit(SNAPSHOT_LIMIT_MS, reading, {
        status: 'unavailable',
        reason: 'journal_read_timeout',
      })
    },

    /** Removes the entries that are too old to be kept. */
    async prune(directory: string): Promise<void> {
      if (queue.length() < MAX_QUEUED) await queue.run(() => open(directory)).catch(() => {})
    },
  }
}
