import { XMLParser } from 'fast-xml-parser'
import { isRecord, isText } from '../../../ipc/read'

const CRASH = 1000
const ERROR_REPORT = 1001
const HANG = 1002
/** Windows counts time in units of 100 ns since 1601. */
const UNITS_PER_MS = 10_000n
const MS_BEFORE_1970 = 11_644_473_600_000n

export interface CrashSearch {
  name: string
  pid: number
  /** Milliseconds since 1970. */
  from: number
  to: number
  /** When the process started. Missing if the helper hasn't seen the process. */
  processStartedAt?: number
}

interface ErrorReport {
  event_id: typeof ERROR_REPORT
  event_at: string
  event_record_id?: string
  event_name?: string
  fault_bucket?: string
  report_type?: string
}

export interface WindowsCrash {
  source: 'windows_application_event'
  event_id: typeof CRASH | typeof HANG
  kind: 'crash' | 'hang'
  event_at: string
  event_record_id?: string
  application_version?: string
  module_version?: string
  exception_offset?: string
  report_id?: string
  module?: string
  code?: string
  wer?: ErrorReport
}

interface LogEvent {
  id: number
  /** The time of the event in milliseconds since 1970, or NaN if it can't be read. */
  at: number
  recordId?: string
  /** Returns a value by its name, or by its position on older versions of Windows, which don't name the values. */
  value: (name: string | string[], position?: number) => string | undefined
}

const parser = new XMLParser({
  ignoreAttributes: false,
  attributeNamePrefix: '@',
  // All values stay text. As numbers, long ids would lose their last digits, and codes such as "00001234" their zeros.
  parseTagValue: false,
  alwaysCreateTextNode: true,
  isArray: (name) => name === 'Event' || name === 'Data',
})

const child = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined)
const textOf = (value: unknown): string | undefined => {
  const text = child(value, '#text')
  return isText(text) ? text : undefined
}
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function readEvent(event: unknown): LogEvent {
  const system = child(event, 'System')
  const recordId = textOf(child(system, 'EventRecordID'))
  const data = list(child(child(event, 'EventData'), 'Data'))
  const named = new Map(data.map((item) => [child(item, '@Name'), textOf(item)]))
  const isNamed = data.some((item) => isText(child(item, '@Name')))
  return {
    id: Number(textOf(child(system, 'EventID'))),
    at: Date.parse(String(child(child(system, 'TimeCreated'), '@SystemTime'))),
    ...(recordId && /^\d{1,20}$/.test(recordId) && { recordId }),
    value(names, position) {
      if (isNamed)
        return [names]
          .flat()
          .map((name) => named.get(name))
          .find(isText)
      return position === undefined ? undefined : textOf(data[position])
    },
  }
}

/** Returns a value only if it has the expected form, because these values leave the machine in reports. */
const shaped = (value: string | undefined, shape: RegExp) => (value && shape.test(value) ? value : undefined)
const version = (value?: string) => shaped(value, /^[\w.,(){} -]{1,96}$/)
const label = (value?: string) => shaped(value, /^[\w. -]{1,96}$/)
const isSame = (one: string | undefined, other: string) => one?.toLowerCase() === other.toLowerCase()
const withoutBraces = (id: string) => id.replaceAll(/[{}]/g, '')

const given = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>

function startTime(value: string | undefined): number {
  const digits = /^(?:0x)?([0-9a-f]{1,16})$/i.exec(value ?? '')?.[1]
  // `BigInt` keeps the last digits, which a number would round off.
  return digits ? Number(BigInt(`0x${digits}`) / UNITS_PER_MS - MS_BEFORE_1970) : NaN
}

function isAbout({ id, at, value }: LogEvent, search: CrashSearch): boolean {
  if (id !== CRASH && id !== HANG) return false
  const pid = id === CRASH ? value('ProcessId', 8) : value(['ProcessID', 'ProcessId'], 2)
  const digits = /^(?:0x)?([0-9a-f]{1,8})$/i.exec(pid ?? '')?.[1]
  if (!isSame(value('AppName', 0), search.name) || !digits || Number.parseInt(digits, 16) !== search.pid)
    return false
  if (id === CRASH && search.processStartedAt !== undefined) {
    const startedAt = startTime(value(['AppStartTime', 'ProcessCreationTime'], 9))
    if (!(Math.abs(startedAt - search.processStartedAt) <= 2)) return false
  }
  return at >= search.from && at <= search.to + 1000
}

function findErrorReport(events: LogEvent[], reportId: string, crashedAt: number, name: string) {
  const report = events.find(
    ({ id, at, value }) =>
      id === ERROR_REPORT &&
      isSame(withoutBraces(value(['ReportId', 'ReportIdentifier']) ?? ''), withoutBraces(reportId)) &&
      isSame(value('P1'), name) &&
      Math.abs(at - crashedAt) <= 60_000,
  )
  if (!report) return undefined
  return {
    event_id: ERROR_REPORT,
    event_at: new Date(report.at).toISOString(),
    ...given({
      event_record_id: report.recordId,
      event_name: label(report.value('EventName')),
      fault_bucket: label(report.value('Bucket')),
      report_type: label(report.value('BucketType')),
    }),
  } satisfies ErrorReport
}

/** Returns the newest crash or hang of the process. `wevtutil` prints events without a root element, newest first. */
export function findWindowsCrash(xml: string, search: CrashSearch): WindowsCrash | null {
  const events = list(child(child(parser.parse(`<Events>${xml}</Events>`), 'Events'), 'Event')).map(readEvent)
  const found = events.find((event) => isAbout(event, search))
  if (!found) return null
  const { value, at, recordId } = found
  const fields = {
    source: 'windows_application_event',
    event_at: new Date(at).toISOString(),
    ...given({ event_record_id: recordId, application_version: version(value('AppVersion', 1)) }),
  } as const
  if (found.id === HANG) return { ...fields, event_id: HANG, kind: 'hang' }
  const reportId = version(value('IntegratorReportId', 12))
  return {
    ...fields,
    event_id: CRASH,
    kind: 'crash',
    ...given({
      module_version: version(value('ModuleVersion', 4)),
      exception_offset: version(value('FaultingOffset', 7)),
      report_id: reportId,
      module: value('ModuleName', 3),
      code: value('ExceptionCode', 6),
      wer: reportId ? findErrorReport(events, reportId, at, search.name) : undefined,
    }),
  }
}
