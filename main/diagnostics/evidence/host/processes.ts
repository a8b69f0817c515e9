/*
 * Reads the running processes twice, a moment apart, and reports those that used the most CPU time
 * in between and those that hold the most memory. On Windows, one PowerShell script does the
 * reading, comparing and choosing. On macOS and Linux, `ps` runs twice, `parseProcessList` turns
 * its text into rows and `compareProcesses` ranks them. Both ways also count the processes whose
 * names begin with an entry of one shared list.
 */
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { runMacTool } from '../../../helper/evidence/mac-tool'
import type { Fields } from '../../shapes'
import { encodedScriptOpening, runEncodedPowerShell, type EvidenceMachine } from '../encoded-powershell'
import { processesScript } from './processes.ps1'

const SCRIPT_LIMIT_MS = 6000
const LIST_LIMIT_MS = 2000
const MAX_LIST_BYTES = 524_288
const MAX_ROWS = 32_768
/**
 * The PowerShell script has its own literals for this pause and for the two limits below (750, 8
 * and 32). Change them together, or the platforms will report differently.
 */
const BETWEEN_READS_MS = 750
const MOST_SELECTED = 8
const MOST_NAMES = 32
const MAX_NAME = 160

/** The beginnings of the names of programs that are known to disturb the network of games. */
const INTERFERING = `
  clash mihomo flclash v2ray sing-box nekoray hiddify shadowsocks radmin zerotier tailscale wireguard openvpn letsvpn
  nordvpn expressvpn surfshark uu leigod xunyou biubiu qiyou golink bohe lagofast steam++ watt 360tray 360safe 360sd
  hipstray usysdiag huorong qqpctray duba kxetray`
  .trim()
  .split(/\s+/)

/**
 * The script uses `$VslInput` and `Limit-Text` without defining them, so it depends on the opening
 * that precedes it.
 */
export const windowsProcessScript = encodedScriptOpening(INTERFERING) + processesScript

/**
 * `cpu` is in seconds since the process started and `memory` in bytes. `started` stays text,
 * because it is merely compared for equality, to tell a process from a later one with the same id.
 */
interface Row {
  pid: number
  started: string
  cpu: number
  memory: number
  name: string
}

/** Returns the seconds in a time that `ps` prints, such as "0:01.00", "1:00:02" or, with days, "2-01:00:02". */
function secondsOf(time: string): number {
  // Reversing puts the clock first whether or not there are days. "2-01:00:02" gives 3602 seconds
  // for the clock and 172,800 for two days, together 176,402.
  const [clock = '', days = '0'] = time.split('-').toReversed()
  return clock.split(':').reduce((total, part) => total * 60 + Number(part), 0) + Number(days) * 86_400
}

/**
 * The groups are the id, the five words of the start time, the CPU time, the size and the command.
 * The command takes the rest of the line, because it may contain spaces.
 */
const LINE = /^\s*(\d+)\s+(\S+\s+\S+\s+\S+\s+\S+\s+\S+)\s+((?:\d+-)?\d+(?::\d+)+(?:\.\d+)?)\s+(\d+)\s+(\S.*)$/

/** The rows of `ps` by process id. */
export function parseProcessList(stdout: string): Map<number, Row> {
  const rows = new Map<number, Row>()
  for (const line of stdout.split('\n')) {
    // A line that doesn't match leaves `id` undefined. `Number` makes that NaN, and the check
    // below skips the line.
    const [, id, started = '', time = '', size, command = ''] = LINE.exec(line) ?? []
    const pid = Number(id)
    const memory = Number(size) * 1024
    if (!Number.isSafeInteger(pid) || pid < 1 || !Number.isSafeInteger(memory)) continue
    // A kernel thread has no memory. The slashes in its name aren't those of a path, so the whole name is kept.
    const name = (memory > 0 ? path.posix.basename(command) : command).trim().slice(0, MAX_NAME)
    rows.set(pid, { pid, started: started.replace(/\s+/g, ' '), cpu: secondsOf(time), memory, name })
    if (rows.size === MAX_ROWS) break
  }
  return rows
}

/**
 * The entries are lower case, so lowering the name is enough to ignore case. Counts are kept by
 * the name as spelled: `UU` and `uu` would be two entries.
 */
function countInterfering(rows: Iterable<Row>) {
  const counts = new Map<string, number>()
  for (const { name } of rows)
    if (INTERFERING.some((beginning) => name.toLowerCase().startsWith(beginning)))
      counts.set(name, (counts.get(name) ?? 0) + 1)
  return [...counts]
    .map(([name, count]) => ({ name, count }))
    .toSorted((a, b) => (a.name < b.name ? -1 : 1))
    .slice(0, MOST_NAMES)
}

/** Returns the busiest and the largest processes, among those that ran from the first read to the second. */
export function compareProcesses(before: Map<number, Row>, after: Map<number, Row>, intervalMs: number) {
  const eligible = [...after.values()].flatMap((row) => {
    const earlier = before.get(row.pid)
    // For a process missing from the first read, the left side is undefined and differs from any
    // start time, so this drops new processes as well as reused ids. Without it, the CPU times of
    // two different processes would be subtracted.
    if (earlier?.started !== row.started || row.cpu < earlier.cpu || intervalMs <= 0) return []
    // The factor turns seconds per millisecond into percent: 1 second in 500 ms gives 200. Values
    // above 100 mean that more than one core was busy.
    return [{ ...row, percent: ((row.cpu - earlier.cpu) / intervalMs) * 100_000 }]
  })
  // Equal values are ordered by id, so the choice doesn't depend on the order in which `ps` lists
  // them.
  const top = (key: 'percent' | 'memory') =>
    eligible.toSorted((a, b) => b[key] - a[key] || a.pid - b.pid).slice(0, MOST_SELECTED)
  // Both lists hold the same row objects. The `Set` and `includes` below compare by identity, so
  // copying rows here would produce duplicates and wrong `selected_by` values.
  const [busiest, largest] = [top('percent'), top('memory')]
  return {
    eligible_count: eligible.length,
    before_count: before.size,
    after_count: after.size,
    excluded_count: after.size - eligible.length,
    processes: [...new Set([...busiest, ...largest])].map((row) => ({
      pid: row.pid,
      name: row.name,
      started_at: row.started,
      cpu_seconds: row.cpu,
      working_set_bytes: row.memory,
      cpu_percent_one_core: row.percent,
      interval_ms: Math.round(intervalMs),
      selected_by: [...(busiest.includes(row) ? ['cpu'] : []), ...(largest.includes(row) ? ['memory'] : [])],
    })),
    network_interfering_processes: countInterfering(after.values()),
  }
}

async function readProcessList(signal: AbortSignal, { run }: EvidenceMachine) {
  // The order of these columns must match the groups of `LINE`, and the `=` after each one
  // suppresses the header.
  const args = ['-axo', 'pid=,lstart=,time=,rss=,comm=']
  const { evidence, stdout } = await runMacTool('/bin/ps', args, signal, run, LIST_LIMIT_MS, MAX_LIST_BYTES)
  if (evidence.status !== 'present') throw new Error('the process list is not available')
  // The time is taken after `ps` has ended, so the interval includes the run time of the second
  // `ps`. If that takes 50 ms, the CPU time is divided by about 800 ms and not by 750.
  return { rows: parseProcessList(stdout), readAt: performance.now() }
}

async function unixProcessSnapshot(signal: AbortSignal, machine: EvidenceMachine): Promise<Fields> {
  try {
    const before = await readProcessList(signal, machine)
    // An abort rejects this pause, and the `catch` below then reports `cancelled`.
    await pause(BETWEEN_READS_MS, undefined, { signal })
    const after = await readProcessList(signal, machine)
    const { processes, network_interfering_processes, ...counts } = compareProcesses(
      before.rows,
      after.rows,
      after.readAt - before.readAt,
    )
    return {
      status: counts.eligible_count > 0 ? 'present' : 'unavailable',
      captured_at: new Date().toISOString(),
      scope: 'top_cpu_and_memory_processes_only',
      cpu_basis: 'one_logical_processor_100_percent',
      coverage: 'queryable_same_start_time_processes_only',
      start_time_resolution: 'seconds',
      ...counts,
      limits: { cpu: MOST_SELECTED, memory: MOST_SELECTED, total: 2 * MOST_SELECTED },
      processes,
      network_interfering_processes,
      unavailable_metrics: ['handles', 'threads', 'io'],
      not_collected: ['command_lines', 'paths', 'environment', 'full_process_inventory'],
    }
  } catch {
    return {
      status: signal.aborted ? 'cancelled' : 'unavailable',
      reason: 'query_failed_or_timed_out',
    }
  }
}

/** Returns the busiest processes, and the running programs that are known to disturb networks. Never rejects. */
export async function systemProcessSnapshot(signal: AbortSignal, machine: EvidenceMachine): Promise<Fields> {
  const { platform } = machine
  if (platform === 'win32')
    return runEncodedPowerShell(windowsProcessScript, signal, SCRIPT_LIMIT_MS, machine)
  if (platform !== 'darwin' && platform !== 'linux') return { status: 'unsupported' }
  return unixProcessSnapshot(signal, machine)
}
