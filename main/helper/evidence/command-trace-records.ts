import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, isText } from '../../ipc/read'
import { readErrorCode } from '../../system/error-code'
import { readRegularFile } from '../../system/regular-file'

const COMMANDS = ['service-status', 'version', 'network-evidence', 'repair', 'repair-command'] as const
export type HelperCommand = (typeof COMMANDS)[number]

export const MAX_TRACE_BYTES = 8192
const MAX_FILES = 32
const MAX_UINT32 = 4_294_967_295

const FILE_NAME = /^\d{13}-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.jsonl$/
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
const TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,9})?Z$/
const NATIVE_STAGES: unknown[] = [
  'command',
  'service_query',
  'setupapi',
  'native_port_ownership',
  'product_events',
  'execution_policy',
  'shutdown_evidence',
  'native_pnp',
  'port_ranges',
  'system_query',
]

/** Sorts trace files, newest first. Files with a future date come last: the clock was set back after their writing. */
export function traceFiles(names: string[]): string[] {
  const now = String(Date.now())
  const files = names.filter((name) => FILE_NAME.test(name)).toSorted()
  const past = files.filter((name) => name.slice(0, 13) <= now)
  return [...past.toReversed(), ...files.slice(past.length)]
}

export const readAttemptId = (id: unknown): string | null => (isText(id) && UUID.test(id) ? id : null)

const readPid = (pid: unknown) =>
  Number.isSafeInteger(pid) && Number(pid) > 0 && Number(pid) <= MAX_UINT32 ? Number(pid) : undefined

function readTraceError(value: unknown) {
  const code = readErrorCode(value)
  return typeof code === 'number' && Math.abs(code) > MAX_UINT32 ? undefined : code
}

type TraceRecord = Record<string, unknown>

/** Reads one line. Null if it isn't valid: other programs can write into these files, too. */
function readLine(line: string, operationId: string): TraceRecord | null {
  let record: unknown
  try {
    record = JSON.parse(line)
  } catch {
    return null
  }
  if (!isRecord(record) || record.operation_id !== operationId) return null
  const { at, phase, command, stage, result } = record
  const known = COMMANDS.find((name) => name === command)
  if (!known || !isText(at) || !TIME.test(at)) return null
  const pid = readPid(record.pid)
  const common = { operation_id: operationId, at, phase, command: known, ...(pid && { pid }) }

  if (phase === 'native') {
    const isKnown = NATIVE_STAGES.includes(stage) && (result === 'starting' || result === 'returned')
    return pid && isKnown ? { ...common, stage, result } : null
  }
  const parent = readPid(record.parent_pid)
  if (!parent) return null
  const own = { ...common, parent_pid: parent, attempt_id: readAttemptId(record.attempt_id) }
  if (phase === 'launch' || (phase === 'spawned' && pid)) return own
  if (phase !== 'finished' || (result !== 'ok' && result !== 'failed')) return null
  const code = readTraceError(record.error_code)
  return { ...own, result, ...(code !== undefined && { error_code: code }) }
}

export interface HelperCommandTraces {
  status: 'present' | 'unavailable'
  /** The records of each run, the latest run first. */
  commands: TraceRecord[][]
}

/** Rejects only when the signal aborts. */
export async function readTraceFolder(folder: string, signal: AbortSignal): Promise<HelperCommandTraces> {
  const names = await readdir(folder).catch(() => null)
  if (!names) return { status: 'unavailable', commands: [] }
  const commands: TraceRecord[][] = []
  for (const name of traceFiles(names).slice(0, MAX_FILES)) {
    signal.throwIfAborted()
    const text = await readRegularFile(path.join(folder, name), MAX_TRACE_BYTES).catch(() => '')
    const operationId = path.basename(name, '.jsonl')
    const records = text
      .split('\n')
      .map((line) => readLine(line, operationId))
      .filter((record) => record !== null)
    if (records.length > 0) commands.push(records)
  }
  return { status: 'present', commands }
}
