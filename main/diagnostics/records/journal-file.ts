import { isRecord, isText } from '../../ipc/read'
import type { AccountFolder } from './account-folder'

const FILE = 'diagnostics.json'
export const RETENTION_MS = 86_400_000
export const MAX_INCIDENTS = 8
export const MAX_BYTES = 2_097_152
const MAX_EVENTS = 32
const MAX_HISTORY = 64

export type JournalEvent = Record<string, string | number | boolean | null>

export interface DiagnosticIncident {
  id: string
  first_at: string
  last_at: string
  room_id: string | null
  /** The class of the latest failure, or an empty string if there was none. */
  error_class: string
  status: 'open' | 'recovered'
  failure_count: number
  events: JournalEvent[]
  /** The network's events before the first failure. */
  first_failure: JournalEvent[]
  failure_report_id?: string
  recovery_report_id?: string
}

export interface IncidentJournalFile {
  schema_version: 1
  /** The oldest first. */
  incidents: DiagnosticIncident[]
  /** How many entries this run of the client had to drop because there were too many. */
  dropped: number
}

const EVENT_KEYS = [
  'kind',
  'at',
  'session_id',
  'attempt_id',
  'room_id',
  'phase',
  'step',
  'result',
  'outcome',
  'error_class',
  'elapsed_ms',
  'rung',
  'epoch',
  'virtual_ip',
  'stage',
  'repair_stage',
  'operation_id',
  'error_code',
  'native_error_code',
  'exit_code',
  'timed_out',
  'count',
  'first_at',
]

const isPlain = (value: unknown): value is JournalEvent[string] =>
  value === null ||
  typeof value === 'boolean' ||
  (typeof value === 'number' && Number.isFinite(value)) ||
  (isText(value) && /^[\w.: -]{0,128}$/.test(value))

/** Returns the known fields of a record. Leaves out free text, because the journal is uploaded. */
export function journalEventFields(record: unknown): JournalEvent {
  if (!isRecord(record)) return {}
  const event: JournalEvent = {}
  for (const key of EVENT_KEYS) {
    const value = record[key]
    if (isPlain(value)) event[key] = value
  }
  return event
}

const isIncidentId = (id: unknown): id is string => isText(id) && /^[0-9a-f-]{36}$/.test(id)
export const readReportId = (id: unknown): string | undefined => (isIncidentId(id) ? id : undefined)
export const readRoomId = (id: unknown): string | null => (isText(id) && /^\d{1,20}$/.test(id) ? id : null)
export const readErrorClass = (name: unknown): string =>
  isText(name) && /^[a-z0-9_-]{0,64}$/.test(name) ? name : ''

export const lastEvents = (events: JournalEvent[]): JournalEvent[] => events.slice(-MAX_EVENTS)

/** Returns the last events of a network's history. Requests and socket states are left out: there are too many. */
export function historyBeforeFailure(history: unknown): JournalEvent[] {
  if (!isRecord(history) || !Array.isArray(history.events)) return []
  return history.events
    .filter((event) => isRecord(event) && event.kind !== 'http' && event.kind !== 'ws')
    .slice(-MAX_HISTORY)
    .map(journalEventFields)
}

type StoredIncident = Record<string, unknown> & { id: string; events: unknown[]; first_failure: unknown[] }

const isFresh = (incident: unknown, now: number): incident is StoredIncident =>
  isRecord(incident) &&
  isIncidentId(incident.id) &&
  Array.isArray(incident.events) &&
  Array.isArray(incident.first_failure) &&
  now - Date.parse(String(incident.first_at)) <= RETENTION_MS

/** Returns the time in ISO format. Throws if it isn't a valid time. */
const readTime = (time: unknown) => new Date(String(time)).toISOString()

function readIncident(incident: StoredIncident): DiagnosticIncident {
  const failureReport = readReportId(incident.failure_report_id)
  const recoveryReport = readReportId(incident.recovery_report_id)
  const failures = incident.failure_count
  return {
    id: incident.id,
    first_at: readTime(incident.first_at),
    last_at: readTime(incident.last_at),
    room_id: readRoomId(incident.room_id),
    error_class: readErrorClass(incident.error_class),
    status: incident.status === 'recovered' ? 'recovered' : 'open',
    failure_count: Number.isSafeInteger(failures) && Number(failures) >= 0 ? Number(failures) : 0,
    events: lastEvents(incident.events.map(journalEventFields)),
    first_failure: incident.first_failure.slice(-MAX_HISTORY).map(journalEventFields),
    ...(failureReport && { failure_report_id: failureReport }),
    ...(recoveryReport && { recovery_report_id: recoveryReport }),
  }
}

export interface StoredIncidents {
  status: 'present' | 'unavailable'
  incidents: DiagnosticIncident[]
  /** Whether the file has incidents that must be removed because they are too old or not valid. */
  hasSurplus: boolean
}

/** Reads the journal. A file that can't be read counts as empty, and the next incident replaces it. */
export async function readIncidents(folder: AccountFolder, now: number): Promise<StoredIncidents> {
  try {
    const text = await folder.read(FILE, MAX_BYTES)
    if (text === null) return { status: 'present', incidents: [], hasSurplus: false }
    const file: unknown = JSON.parse(text)
    if (!isRecord(file) || file.schema_version !== 1 || !Array.isArray(file.incidents))
      throw new Error('unknown journal')
    const kept = file.incidents.filter((incident: unknown) => isFresh(incident, now)).slice(-MAX_INCIDENTS)
    const hasSurplus = kept.length === 0 || kept.length < file.incidents.length
    return { status: 'present', incidents: kept.map(readIncident), hasSurplus }
  } catch {
    return { status: 'unavailable', incidents: [], hasSurplus: false }
  }
}

export const writeJournalFile = (folder: AccountFolder, file: IncidentJournalFile): Promise<void> =>
  folder.write(FILE, JSON.stringify(file))

export const removeJournalFile = (folder: AccountFolder): Promise<void> => folder.remove(FILE)
