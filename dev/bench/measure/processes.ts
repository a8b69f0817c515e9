import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

/** The system counts processor time in hundredths of a second. */
const MS_PER_TICK = 10

/** A process and all below it. */
function familyOf(leader: number): number[] {
  const list = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' }).trim().split('\n')
  const processes = list.map((line) => line.trim().split(/\s+/).map(Number))
  const family = [leader]
  for (const pid of family)
    family.push(...processes.flatMap(([child, parent]) => (parent === pid ? child! : [])))
  return family
}

/** A process may end while it is looked at. */
function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

/**
 * Of a process and all below it, in MiB. The browser's program files count once and in full, however many of its
 * processes, and of other browsers on this machine, have them open.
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

/** That the process has used so far, with what it started and what has ended since. */
function processorTimeOf(pid: number): number {
  // The program's name stands in brackets and may hold spaces.
  const fields = read(pid, 'stat').split(') ').at(-1)!.split(' ')
  return fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks), 0) * MS_PER_TICK
}

export interface ProcessorTime {
  /** Of the main process and the pages, where all of an application's own code runs. */
  own: number
  /** With the browser's other processes, which draw, play and fetch for it. */
  all: number
}

/** In milliseconds, since the application started. */
export function processorTime(leader: number): ProcessorTime {
  const time = { own: 0, all: 0 }
  for (const pid of familyOf(leader)) {
    const ms = processorTimeOf(pid)
    time.all += ms
    if (pid === leader || read(pid, 'cmdline').includes('--type=renderer')) time.own += ms
  }
  return time
}
