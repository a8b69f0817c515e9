import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

/** The system counts processor time in hundredths of a second. */
const MS_PER_TICK = 10

/** The ids of a process and of all its descendants. */
function familyOf(leader: number): number[] {
  const list = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' }).trim().split('\n')
  const processes = list.map((line) => line.trim().split(/\s+/).map(Number))
  const family = [leader]
  for (const pid of family)
    family.push(...processes.flatMap(([child, parent]) => (parent === pid ? child! : [])))
  return family
}

/** Reads a file about a process. Returns an empty text if the process has ended. */
function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

/**
 * The memory of a process and all its descendants, in MiB. The browser's program files count once and in full, even if
 * several of its processes, or other browsers on this machine, share them.
 */
export function memoryOf(leader: number): number {
  const processes = familyOf(leader).map((pid) => {
    const rollup = read(pid, 'smaps_rollup')
    const size = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(rollup)?.[1] ?? 0)
    const shared = size('Pss_Shmem')
    return { own: size('Pss_Anon') + shared, files: size('Rss') - size('Anonymous') - shared }
  })
  const own = processes.reduce((sum, process) => sum + process.own, 0)
  return (own + Math.max(...processes.map(({ files }) => files))) / 1024
}

/** The processor time of a process so far, in ms. Includes its children that have ended. */
function processorTimeOf(pid: number): number {
  // The program's name stands in brackets and may contain spaces, so only the fields after it are split.
  const fields = read(pid, 'stat').split(') ').at(-1)!.split(' ')
  return fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks), 0) * MS_PER_TICK
}

export interface ProcessorTime {
  /** The time of the main process and the pages, which run all of the application's own code. */
  own: number
  /** The time of all processes, with those of the browser that draw, play sound and load data. */
  all: number
}

/** Returns the processor time since the application started, in ms. */
export function processorTime(leader: number): ProcessorTime {
  const time = { own: 0, all: 0 }
  for (const pid of familyOf(leader)) {
    const ms = processorTimeOf(pid)
    time.all += ms
    if (pid === leader || read(pid, 'cmdline').includes('--type=renderer')) time.own += ms
  }
  return time
}
