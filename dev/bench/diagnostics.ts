import path from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { initialOverlayState, type OverlayState } from '../../bridge'
import { createGameProcessWatcher } from '../../main/diagnostics/evidence/game-watcher'
import { lookupGameCrash } from '../../main/diagnostics/evidence/games/crash-lookup'
import { collectLanObservation } from '../../main/diagnostics/evidence/games/lan-observation'
import { listProcesses } from '../../main/diagnostics/evidence/games/process-list'
import { createLanDiscoveryObserver } from '../../main/diagnostics/evidence/lan-observer'
import type { Machine } from '../../main/diagnostics/evidence/machine'
import { startRuntimeSampler } from '../../main/diagnostics/evidence/runtime-sampler'
import type { Clock } from '../../main/overlay/clock'
import { OverlayHistory } from '../../main/overlay/history/history'
import { ManualClock, teammate } from '../../main/overlay/scripted-network.fixture'

const HOURS = 24
const STEP_MS = 1000
const STEPS_AN_HOUR = 3_600_000 / STEP_MS
/** By then the history is as full as it gets. */
const SETTLED_HOURS = 3
const PROGRAM_MS = 2000

const row = (name: string, pid: number) => `"${name}","${pid}","Console","1","204,800 K"`
const otherProcesses = Array.from({ length: 300 }, (_, pid) => row('svchost.exe', pid + 1)).join('\r\n')

type Day = ReturnType<typeof createDay>

/** Whatever runs through the whole day. */
interface Service {
  /** What it has done by the end. */
  lines: () => string[]
  stop: () => void
}

setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void

function heapKiB() {
  collectGarbage()
  return process.memoryUsage().heapUsed / 1024
}

const kib = (value: unknown) => `${Math.round(JSON.stringify(value).length / 1024)} KiB`

/** Time, a room, and a Windows machine on which a game crashes every other hour and a VPN moves the routes. */
function createDay() {
  const time = new ManualClock()
  const clock: Clock = {
    wall: time.wall,
    now: time.now,
    after: (ms, run) => time.after(ms, run),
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
  let running = 0
  let mostAtOnce = 0
  let hour = 0

  function output(program: string, args: string[]): string {
    if (program === 'tasklist.exe')
      return hour % 2 === 1 ? `${otherProcesses}\r\n${row('blocks.exe', 1000 + hour)}` : otherProcesses
    if (program !== 'powershell.exe') return ''
    const script = Buffer.from(args.at(-1)!, 'base64').toString('utf16le')
    const ports = [4445, 4446 + hour]
    const process = { pid: 1000 + hour, name: 'blocks.exe', status: 'present', udp_status: 'present' }
    const sockets = { games: [{ ...process, udp_observation_ports: ports, udp_port_count: ports.length }] }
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
    async passHour() {
      for (let step = 0; step < STEPS_AN_HOUR; step++) {
        time.pass(STEP_MS)
        await turn()
      }
      hour += 1
    },
  }
}

/** The samplers, the game watcher and the observer of the local network. */
function watchMachine({ clock, room, machine, history, programs }: Day): Service {
  const metric = { pid: 1, type: 'Browser', cpu: {}, memory: {} } as Electron.ProcessMetric
  const stopSampler = startRuntimeSampler(
    (sample) => history.runtimeSample(sample),
    () => [metric, metric, metric],
    { isInRoom: () => true, clock, machine },
  )
  const watcher = createGameProcessWatcher({
    platform: 'win32',
    clock,
    list: () => listProcesses(machine),
    crash: (search) => lookupGameCrash(search, machine),
    targets: () => new Map([['blocks.exe', '方块纪元']]),
    owner: () => 'owner',
    captureGame: () => '方块纪元',
    observe: async () => null,
    evidence: async () => null,
  })
  let [traces, observations] = [0, 0]
  watcher.on('trace', () => void (traces += 1))
  const observer = createLanDiscoveryObserver({
    clock,
    session: () => ({ id: 'online', token: 'token' }),
    room: () => room,
    required: () => true,
    anchor: () => null,
    games: watcher.current,
    collect: (target, signal) =>
      collectLanObservation(target, signal, async () => ({ game_discovery: { status: 'present' } }), machine),
    report: () => void (observations += 1),
  })
  const stopTicking = clock.every(5000, observer.tick)
  watcher.setRoom(room.roomId)

  return {
    lines() {
      const { started, mostAtOnce } = programs()
      const counts = Object.entries(started).map(([program, count]) => `${count} ${program}`)
      const { runtime } = history.snapshot()
      const kept = observer.snapshot()
      return [
        `programs started: ${counts.join(', ')}; at most ${mostAtOnce} at once`,
        `the machine's history: ${runtime.length} lines, ${kib(runtime)}`,
        `games: ${traces} starts and ends; LAN observations: ${observations}, kept ${kept.length}, ${kib(kept)}`,
      ]
    },
    stop() {
      stopSampler()
      stopTicking()
      observer.dispose()
      watcher.dispose()
    },
  }
}

/** What a day in a room costs the machine, with everything that the diagnostics do beside it. */
export async function bench(): Promise<string[]> {
  const day = createDay()
  const services = [watchMachine(day)]
  for (let hour = 0; hour < SETTLED_HOURS; hour++) await day.passHour()
  const before = heapKiB()
  const { user, system } = process.cpuUsage()
  for (let hour = SETTLED_HOURS; hour < HOURS; hour++) await day.passHour()
  const used = process.cpuUsage({ user, system })
  const growth = heapKiB() - before
  const lines = services.flatMap((service) => service.lines())
  for (const service of services) service.stop()
  const hours = HOURS - SETTLED_HOURS
  return [
    ...lines,
    `memory after ${hours} more hours: ${growth >= 0 ? '+' : ''}${growth.toFixed(0)} KiB`,
    `processor time, the simulated machine's included: ${((used.user + used.system) / 1000 / hours).toFixed(0)} ms an hour`,
  ].map((line) => `diagnostics, a day in a room; ${line}`)
}
