/*
 * Builds one simulated world that several diagnostics services can share: a manual clock, a room,
 * an overlay history and a machine whose programs give scripted answers. Time moves only in
 * `passHour`, which advances the clock second by second and lets the callbacks and promises of
 * each step run before the next. The hour counter it raises decides which processes, ports and
 * routes the programs report. Work passed to `hold` stops the clock until it has settled.
 */
import path from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { initialOverlayState, type OverlayState } from '../../../bridge'
import type { Machine } from '../../../main/diagnostics/evidence/machine'
import { OverlayHistory } from '../../../main/overlay/history/history'
import { ManualClock, teammate } from '../../../main/overlay/scripted-network.fixture'
import type { Clock } from '../../../main/system/clock'

const STEP_MS = 1000
const STEPS_AN_HOUR = 3_600_000 / STEP_MS
const PROGRAM_MS = 2000

const row = (name: string, pid: number) => `"${name}","${pid}","Console","1","204,800 K"`
const otherProcesses = Array.from({ length: 300 }, (_, pid) => row('svchost.exe', pid + 1)).join('\r\n')

export type Day = ReturnType<typeof createDay>

/** A part of the diagnostics that runs all day. */
export interface Service {
  /** Returns the lines to print about what the service has done. */
  lines: () => string[]
  stop: () => void
}

/** Simulates a day in a room on a Windows machine: a game crashes every other hour, and a VPN changes the routes. */
export function createDay() {
  const time = new ManualClock()
  const clock: Clock = {
    wall: time.wall,
    now: time.now,
    after: (ms, run) => time.after(ms, run),
    pause: time.pause,
    // The next timer is set before `run` is called, and the returned function reads `stop` only
    // when it is called. So it cancels the newest timer, even from inside `run`.
    every(ms, run) {
      let stop = time.after(ms, again)
      function again() {
        stop = time.after(ms, again)
        run()
      }
      return () => stop()
    },
  }
  const room: OverlayState = {
    ...initialOverlayState,
    phase: 'online',
    roomId: '1',
    epoch: 1,
    virtualIp: '10.20.0.1',
    peers: [{ ...teammate, nickname: '' }],
  }
  const started: Record<string, number> = {}
  const held = new Set<Promise<unknown>>()
  let running = 0
  let mostAtOnce = 0
  let hour = 0

  // The answer depends on the hour: in hour 3 the game runs with pid 1003, in hour 4 it is gone,
  // and in hour 5 it is back with pid 1005.
  function output(program: string, args: string[]): string {
    if (program === 'tasklist.exe')
      return hour % 2 === 1 ? `${otherProcesses}\r\n${row('blocks.exe', 1000 + hour)}` : otherProcesses
    if (program !== 'powershell.exe') return ''
    // The last argument is expected to be the script, in base64 over UTF-16LE. Its text decides
    // below between sockets and routes.
    const script = Buffer.from(args.at(-1)!, 'base64').toString('utf16le')
    const ports = [4445, 4446 + hour]
    const process = { pid: 1000 + hour, name: 'blocks.exe', status: 'present', udp_status: 'present' }
    const sockets = { games: [{ ...process, udp_observation_ports: ports, udp_port_count: ports.length }] }
    // The interface index is the hour, so all 192 routes differ from those of the hour before.
    const routes = Array.from({ length: 192 }, (_, index) => ({
      interface_index: hour,
      destination_prefix: `10.${index}.0.0/16`,
      next_hop: '10.0.0.1',
      route_metric: 25,
      protocol: 'NetMgmt',
    }))
    const value = { status: 'present', ...(script.includes('Get-NetUDPEndpoint') ? sockets : { routes }) }
    const lines = [
      { diagnostic_record: 'snapshot', value },
      { diagnostic_record: 'phase', phase: 'complete', elapsed_ms: PROGRAM_MS },
    ]
    return lines.map((line) => JSON.stringify(line)).join('\r\n')
  }

  const machine: Machine = {
    platform: 'win32',
    env: {},
    async run(file, args) {
      const program = path.win32.basename(file)
      started[program] = (started[program] ?? 0) + 1
      mostAtOnce = Math.max(mostAtOnce, ++running)
      // The program ends on simulated time, two steps after its start. Its output is made only
      // then, so a run that crosses the hour reports the new hour.
      await new Promise<void>((resolve) => void time.after(PROGRAM_MS, resolve))
      running -= 1
      return { error: null, stdout: output(program, args), stderr: '' }
    },
  }

  return {
    clock,
    room,
    machine,
    history: new OverlayHistory(clock),
    programs: () => ({ started, mostAtOnce }),
    /** Stops the simulated time until this work is done: writing a real file takes longer than a simulated second. */
    hold<Result>(work: Promise<Result>): Promise<Result> {
      // The work leaves the set when it fails, too, and the caller still gets the failure.
      held.add(work)
      return work.finally(() => held.delete(work))
    },
    async passHour() {
      for (let step = 0; step < STEPS_AN_HOUR; step++) {
        time.pass(STEP_MS)
        await turn()
        // Work that ends may have put new work into the set, so this looks again until the set is
        // empty. `allSettled` keeps a failed write from ending the day.
        while (held.size > 0) await Promise.allSettled(held)
      }
      hour += 1
    },
  }
}
