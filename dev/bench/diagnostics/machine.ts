/*
 * Runs three services against the simulated day and counts what they produce. Sampler, watcher and
 * observer all start their programs through the day's `machine`, so the counts from `programs`
 * cover them together. The watcher's current games feed the observer, which a timer on the day's
 * clock ticks every five seconds. Runtime samples land in the shared history, from which `lines`
 * reads them back.
 */
import { lookupGameCrash } from '../../../main/diagnostics/evidence/games/crash-lookup'
import { createGameProcessWatcher } from '../../../main/diagnostics/evidence/games/game-watcher'
import { listProcesses } from '../../../main/diagnostics/evidence/games/process-list'
import { startRuntimeSampler } from '../../../main/diagnostics/evidence/host/runtime-sampler'
import { collectLanObservation } from '../../../main/diagnostics/evidence/lan/lan-observation'
import { createLanDiscoveryObserver } from '../../../main/diagnostics/evidence/lan/lan-observer'
import type { Day, Service } from './day'

const kib = (value: unknown) => `${Math.round(JSON.stringify(value).length / 1024)} KiB`

/** Starts the sampler, the game watcher and the observer of the local network. */
export function watchMachine({ clock, room, machine, history, programs }: Day): Service {
  const metric = { pid: 1, type: 'Browser', cpu: {}, memory: {} } as Electron.ProcessMetric
  const stopSampler = startRuntimeSampler(
    (sample) => history.runtimeSample(sample),
    () => [metric, metric, metric],
    clock,
    machine,
  )
  const watcher = createGameProcessWatcher({
    platform: 'win32',
    clock,
    list: () => listProcesses(machine),
    crash: (search) => lookupGameCrash(search, machine),
    // The key is the process name that the day's process list shows in odd hours.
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
    // The third argument is a fixed answer, while the programs that an observation needs run on
    // the simulated machine.
    collect: (target, signal) =>
      collectLanObservation(target, signal, async () => ({ game_discovery: { status: 'present' } }), machine),
    report: () => void (observations += 1),
  })
  const stopTicking = clock.every(5000, observer.tick)
  // The room is set last, when the trace listener is attached and the observer exists.
  watcher.setRoom(room.roomId)

  return {
    lines() {
      // All figures are read at the time of the call, so they cover the day up to then.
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
    // The ticks end before the observer is disposed of, and the observer goes before the watcher,
    // whose current games it reads.
    stop() {
      stopSampler()
      stopTicking()
      observer.dispose()
      watcher.dispose()
    },
  }
}
