import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, isText } from '../../ipc/read'
import type { ProcessRunner } from '../../system/process-runner'
import { classifyAppLocation, type AppLocation } from './app-location'
import type { Evidence } from './file-evidence'
import type { DaemonIdentity } from './launchd'
import { runMacTool } from './mac-tool'

const MAX_ENTRIES = 32
const MAX_PATHS = 4
const PROCESSES = ['launchd', 'smd', 'backgroundtaskmanagementd', 'xpcproxy']
const LEVELS = ['fault', 'error', 'default', 'info', 'debug']
const DENIED = /not permitted|permission denied|insufficient privilege|must be (an )?admin/i

/** The first pattern that matches a message decides its category. */
const CATEGORIES: [string, RegExp][] = [
  ['missing_executable', /Missing executable detected/i],
  ['program_not_executable', /Could not find and\/or execute program|No such file or directory|EX_CONFIG/i],
  ['codesigning_or_constraint', /OS_REASON_CODESIGNING|codesign|code sign|LWCR|launch constraint/i],
  ['service_init_failed', /Service could not initialize/i],
  ['spawn_failed', /spawn failed|posix_spawn|Could not spawn/i],
  ['throttled', /penalty box|throttl/i],
  ['exited', /exited due to|exited with|exited:|service exited/i],
  ['removed', /removing service|bootout/i],
  ['inactive', /service inactive/i],
  ['approval', /approval|not allowed|disallowed|user disabled/i],
  ['submitted', /submit|bootstrap|enabl|loaded|register/i],
]
const TIMESTAMP = /^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d)(?:\.(\d{1,3})\d*)?([+-]\d\d)(\d\d)$/
const EXIT_CODE = /\bexit(?:ed)? ?\((\d{1,3})\)|\bexit code:? (\d{1,3})\b/i
const ERROR_NUMBER = /\berror\s*[=:]?\s*(\d{1,5})\b/i
const NAMED_EXECUTABLE = /Executable: '(\/[^']{0,1023})'/
const HELPER_PATH = /(?<![^\s'"(=])(\/[^\s'"]{0,1000}\/vostrala-helper)(?![\w-])/

interface LogEntry {
  at?: string
  process: string
  category: string
  level?: string
  exit_code?: number
  error_number?: number
  executable?: { location: AppLocation; matches_current_bundle: boolean; exists?: boolean }
  /** How many equal entries in a row were merged into this one. Missing if there was only one. */
  repeat?: number
}

function readTimestamp(value: unknown): string | undefined {
  const match = isText(value) && TIMESTAMP.exec(value)
  if (!match) return undefined
  const [, date, time, fraction = '0', hours, minutes] = match
  const at = Date.parse(`${date}T${time}.${fraction}${hours}:${minutes}`)
  return Number.isNaN(at) ? undefined : new Date(at).toISOString()
}

function readNumber(pattern: RegExp, message: string): number | undefined {
  const digits = pattern.exec(message)?.slice(1).find(Boolean)
  return digits === undefined ? undefined : Number(digits)
}

const exists = (file: string) =>
  lstat(file).then(
    () => true,
    () => false,
  )

/** Checks whether the paths in a log exist, but only the first few: each check may wait for a disk that is gone. */
function createPathReader(helper: string) {
  const known = new Map<string, Promise<boolean>>()
  return async (file: string): Promise<LogEntry['executable']> => {
    if (!known.has(file) && known.size < MAX_PATHS) known.set(file, exists(file))
    return {
      location: classifyAppLocation(file),
      matches_current_bundle: path.resolve(file) === helper,
      ...(known.has(file) && { exists: await known.get(file) }),
    }
  }
}

function fold(entries: LogEntry[]): LogEntry[] {
  const kept: LogEntry[] = []
  let last = ''
  for (const { at, ...entry } of entries) {
    const text = JSON.stringify(entry)
    const previous = kept.at(-1)
    if (previous && text === last) Object.assign(previous, { at, repeat: (previous.repeat ?? 1) + 1 })
    else kept.push({ ...(at && { at }), ...entry })
    last = text
  }
  return kept
}

/** Summarises what the system has logged about the daemon lately. It returns categories and codes, never messages. */
export async function launchdUnifiedLog(
  resourceDir: string,
  { label }: DaemonIdentity,
  seconds: number,
  signal: AbortSignal,
  run: ProcessRunner,
): Promise<Evidence> {
  const windowSeconds = Math.min(Math.max(Number.isFinite(seconds) ? Math.ceil(seconds) : 600, 10), 1800)
  const processes = PROCESSES.map((name) => `process == "${name}"`).join(' OR ')
  const predicate = `(${processes}) AND eventMessage CONTAINS "${label}"`
  const startedAt = performance.now()
  const { evidence, stdout, stderr } = await runMacTool(
    '/usr/bin/log',
    ['show', '--style', 'ndjson', '--last', `${windowSeconds}s`, '--predicate', predicate],
    signal,
    run,
    4000,
    524_288,
  )
  const base = {
    source: 'unified_log',
    scope: 'launchd_smd_btm_messages_for_service_label',
    window_seconds: windowSeconds,
    query_elapsed_ms: Math.round(performance.now() - startedAt),
  }
  if (evidence.status !== 'present') {
    const isDenied = evidence.status === 'unavailable' && DENIED.test(stderr)
    return { ...base, ...evidence, ...(isDenied && { status: 'permission_denied' }) }
  }

  const readPath = createPathReader(path.resolve(resourceDir, 'vostrala-helper'))
  const entries: LogEntry[] = []
  const counts = new Map<string, number>()
  let undecoded = 0
  for (const line of stdout.split('\n')) {
    if (!line.startsWith('{')) continue
    let record: unknown
    try {
      record = JSON.parse(line)
    } catch {
      undecoded++
      continue
    }
    if (!isRecord(record) || !isText(record.eventMessage)) continue
    const message = record.eventMessage
    const process = path.posix.basename(String(record.processImagePath))
    const level = String(record.messageType).toLowerCase()
    const category = CATEGORIES.find(([, pattern]) => pattern.test(message))?.[0] ?? 'other'
    const file = (NAMED_EXECUTABLE.exec(message) ?? HELPER_PATH.exec(message))?.[1]
    counts.set(category, (counts.get(category) ?? 0) + 1)
    entries.push({
      at: readTimestamp(record.timestamp),
      process: PROCESSES.includes(process) ? process : 'other',
      category,
      level: LEVELS.includes(level) ? level : undefined,
      exit_code: readNumber(EXIT_CODE, message),
      error_number: readNumber(ERROR_NUMBER, message),
      executable: file ? await readPath(file) : undefined,
    })
  }
  const kept = fold(entries)
  return {
    ...base,
    status: 'present',
    matched: entries.length,
    ...(undecoded > 0 && { undecoded }),
    categories: [...counts].map(([category, count]) => ({ category, count })),
    entries: kept.slice(-MAX_ENTRIES),
    truncated: kept.length > MAX_ENTRIES,
  }
}
