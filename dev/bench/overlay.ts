/*
 * Drives an overlay controller by hand, with a scripted backend and a manual clock, and measures
 * processor time and heap growth. It first reconciles without a wanted room, then adds eight
 * peers, asks for a room and plays simulated hours. The order matters: one unmeasured hour comes
 * before the first heap reading.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { OverlayController } from '../../main/overlay/controller'
import {
  ManualClock,
  roomTarget,
  ScriptedBackend,
  teammate,
  willingHost,
} from '../../main/overlay/scripted-network.fixture'

const IDLE_STEPS = 20_000
const STEP_MS = 2_000
const STEPS_AN_HOUR = 3_600_000 / STEP_MS
const MORE_HOURS = 5

// The flag affects only contexts created after it is set, so `gc` is fetched from a new one.
setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void

function heapKiB() {
  // Without a collection first, garbage would count as growth.
  collectGarbage()
  return process.memoryUsage().heapUsed / 1024
}

function processorMs() {
  const { user, system } = process.cpuUsage()
  // `cpuUsage` gives microseconds: 1500 become 1.5 ms.
  return (user + system) / 1000
}

async function measure(steps: number, step: () => Promise<void>): Promise<number> {
  const before = processorMs()
  for (let i = 0; i < steps; i += 1) await step()
  return processorMs() - before
}

/** Measures what the room network costs while nothing happens, and while a full room plays. */
export async function bench(): Promise<string[]> {
  const clock = new ManualClock()
  const core = new ScriptedBackend()
  const stats = { rtt_ms: 20, p95_ms: 30, jitter_ms: 2, loss_pct: 0, up_loss_pct: 0, sent: 50, received: 50 }
  const host = {
    ...willingHost(),
    qualityConfigure: async () => ({ anchor: stats, node: stats, listening: true }),
  }
  const overlay = new OverlayController([core], host, clock)
  // No room is wanted yet and the clock stands still.
  const idle = await measure(IDLE_STEPS, () => overlay.reconcile())

  core.peers = Array.from({ length: 8 }, (_, index) => ({
    ...teammate,
    peerRef: `${index + 2}`,
    virtualIp: `10.20.0.${index + 2}`,
  }))
  overlay.want(roomTarget({ quality: { peer_port: 4000, echo: ['r1.example:7'] } }))
  const playHour = () =>
    measure(STEPS_AN_HOUR, async () => {
      clock.pass(STEP_MS)
      await overlay.reconcile()
    })
  // The first hour fills the history up to its limits.
  await playHour()
  // Without this check, a room that failed to open would pass for a very cheap one.
  if (overlay.current().phase !== 'online') throw new Error('the measured room is not online')
  const before = heapKiB()
  const hour = await playHour()
  // Starts at 1 because the measured hour above is the first of the five.
  for (let i = 1; i < MORE_HOURS; i += 1) await playHour()
  const growth = heapKiB() - before
  await overlay.shutdown()

  return [
    `room network, idle: ${((idle / IDLE_STEPS) * 1000).toFixed(1)} µs of processor time a step`,
    `room network, an hour online with 8 peers: ${hour.toFixed(0)} ms, ${((hour / STEPS_AN_HOUR) * 1000).toFixed(0)} µs a step`,
    `room network, ${MORE_HOURS} more hours: ${growth >= 0 ? '+' : ''}${growth.toFixed(0)} KiB of memory`,
  ]
}
