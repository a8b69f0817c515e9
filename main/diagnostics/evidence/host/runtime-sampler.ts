/*
 * Sends the client's processes, free memory and event loop delay to `sink` every ten seconds. Once
 * a minute it also looks at the network interfaces and, on Windows, at the network state, and
 * sends either one when it differs from what was last sent. The network query runs beside the
 * ticks without delaying them, and is asked less often while it fails.
 */
import { freemem } from 'node:os'
import { systemClock, type Clock } from '../../../system/clock'
import type { Fields } from '../../shapes'
import { thisMachine, type Machine } from '../machine'
import { listInterfaces } from '../network/environment'
import { windowsNetworkSnapshot } from '../network/windows-network'

const TICK_MS = 10_000
const TICKS_A_MINUTE = 6
const PAUSE_MS = 60_000
const MAX_PAUSE_MS = 300_000
const MOST_PROCESSES = 16

const processFields = ({ pid, type, cpu, memory }: Electron.ProcessMetric) => ({
  pid,
  type,
  cpu_percent: cpu.percentCPUUsage,
  working_set_kib: memory.workingSetSize,
  peak_working_set_kib: memory.peakWorkingSetSize,
})

/** Regularly passes the state of the client and the machine's network to `sink`. Returns a function that stops it. */
export function startRuntimeSampler(
  sink: (sample: Fields) => void,
  metrics: () => Electron.ProcessMetric[],
  clock: Clock = systemClock,
  machine: Machine = thisMachine,
): () => void {
  const stopped = new AbortController()
  let tickedAt = clock.now()
  let ticks = 0
  let sentInterfaces = ''
  let sentNetwork = ''
  let isAsking = false
  let failures = 0
  let notBefore = 0

  async function sampleNetwork() {
    if (machine.platform !== 'win32' || isAsking || clock.now() < notBefore) return
    // Set before the wait, so that a later minute starts no second query while this one is
    // running.
    isAsking = true
    const state = await windowsNetworkSnapshot(stopped.signal, [], false, machine)
    isAsking = false
    // After a stop nothing more is sent, and the aborted query isn't counted as a failure.
    if (stopped.signal.aborted) return
    failures = state.status === 'present' ? 0 : failures + 1
    // The pauses are 60, 120 and 240 seconds, then 300 for each further failure in a row.
    if (failures > 0) notBefore = clock.now() + Math.min(PAUSE_MS * 2 ** (failures - 1), MAX_PAUSE_MS)
    // The times are left out of the comparison, because they differ in every snapshot.
    const content = JSON.stringify({ ...state, captured_at: null, collection: null })
    if (content === sentNetwork) return
    sentNetwork = content
    sink({ network_changed: true, network_state: state })
  }

  function sampleInterfaces() {
    const interfaces = listInterfaces()
    const content = JSON.stringify(interfaces)
    if (content === sentInterfaces) return
    sentInterfaces = content
    sink({ interfaces_changed: true, interfaces })
  }

  function tick() {
    const now = clock.now()
    // A tick 10,250 ms after the previous one gives 250; one that comes early gives 0.
    const delay = Math.max(0, Math.round(now - tickedAt - TICK_MS))
    // Both values are updated before anything that may throw. Otherwise a failed tick would add
    // its ten seconds to the next delay and shift the minutes.
    tickedAt = now
    ticks += 1
    if (ticks % TICKS_A_MINUTE === 0) {
      void sampleNetwork()
      sampleInterfaces()
    }
    sink({
      event_loop_delay_ms: delay,
      free_memory: freemem(),
      processes: metrics().slice(0, MOST_PROCESSES).map(processFields),
    })
  }

  // The network is asked at once, while the interfaces are first listed at the sixth tick.
  void sampleNetwork()
  const stopTicking = clock.every(TICK_MS, () => {
    try {
      tick()
    } catch {
      // The system could not return a value. The next tick tries again.
    }
  })
  return () => {
    stopTicking()
    stopped.abort()
  }
}
