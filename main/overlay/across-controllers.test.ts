/*
 * Checks that a repair or a quit treats two overlay controllers as one unit. The helper two()
 * pairs an online room with an idle controller, each on its own scripted core but with one shared
 * host. The tests script how a core stops through onStop, start a repair or a shutdown, and move
 * the fake clock by hand. They then judge the outcome by the cores' start and stop counts, the
 * room's phase and the results in the diagnostic history.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RepairResult } from '../../bridge'
import { runMaintenanceAcross, shutdownAcross } from './across-controllers'
import { OverlayController } from './controller'
import { roomTarget, ScriptedBackend, willingHost } from './scripted-network.fixture'

const repaired: RepairResult = { ok: true, stage: 'handshake' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Stays pending until a test advances the fake clock by 5 s, so a test must not await it before
 * doing that.
 */
const slowly = () => new Promise<void>((resolve) => setTimeout(resolve, 5_000))

async function two() {
  const cores = [new ScriptedBackend(), new ScriptedBackend()] as const
  const host = { ...willingHost(), cleanup: vi.fn(async () => {}) }
  const [room, idle] = cores.map((core) => new OverlayController([core], host)) as [
    OverlayController,
    OverlayController,
  ]
  room.want(roomTarget())
  await room.reconcile()
  await room.reconcile()
  // Guards the starting point of the tests: a room that isn't online would make the later checks
  // meaningless.
  expect(room.current().phase).toBe('online')
  return { cores, host, room, idle, both: [room, idle] }
}

const results = (overlay: OverlayController) =>
  overlay
    .diagnosticHistory()
    .events.filter((event) => event.kind === 'maintenance_finished')
    .map((event) => event.result)

test('a repair keeps both networks still and lets the room come back on the repaired service', async () => {
  const { cores, room, idle, both } = await two()
  // Gives the second controller a core to stop, so that its slow stop can hold up the room.
  idle.want(roomTarget())
  await idle.reconcile()
  let startsBeforeBothWereDown: number | undefined
  cores[1].onStop = async () => {
    await slowly()
    // Notes how often the room's core had been started when the other stop ended. The `??=` keeps
    // the first value. The expected 1 is the start in two(); a 2 would mean that the room
    // restarted too early.
    startsBeforeBothWereDown ??= cores[0].starts.length
  }
  const repair = vi.fn(async () => {
    // A pass during the repair must change nothing, so the room still has to be online after it.
    await room.reconcile()
    expect(room.current().phase).toBe('online')
    return repaired
  })
  const run = runMaintenanceAcross(both, repair)
  const first = run()
  expect(run()).toBe(first)
  // After 4 s the 5 s stop is still going on, so the room has no address yet. The next 4 s take
  // the clock past it.
  await vi.advanceTimersByTimeAsync(4_000)
  expect(room.current()).toMatchObject({ phase: 'connecting', virtualIp: null })
  await vi.advanceTimersByTimeAsync(4_000)
  expect(await first).toBe(repaired)
  expect(repair).toHaveBeenCalledTimes(1)
  expect(startsBeforeBothWereDown).toBe(1)
  expect([results(room), results(idle)]).toEqual([['succeeded'], ['succeeded']])
  expect([cores[0].starts.length, room.current().phase]).toEqual([2, 'online'])
})

test('a repair that the user cancels leaves the room as it is', async () => {
  const { cores, room, both } = await two()
  await runMaintenanceAcross(both, async () => ({ ...repaired, ok: false, cancelled: true }))()
  await vi.advanceTimersByTimeAsync(4_000)
  // Zero stops show that the release left the running core alone.
  expect([cores[0].stops, room.current().phase, results(room)]).toEqual([0, 'online', ['cancelled']])
})

test('a core that refuses to stop fails the repair but holds up nobody', async () => {
  const { cores, room, idle, both } = await two()
  cores[0].onStop = async () => {
    throw new Error('stuck')
  }
  // The repair itself succeeds here, so the error can only come from the release.
  await expect(runMaintenanceAcross(both, async () => repaired)()).rejects.toThrow('stuck')
  expect([room.maintenance, idle.maintenance]).toEqual([null, null])
  cores[0].onStop = async () => {}
  await room.shutdown()
})

test('a step that fails while the repair waits for it refuses this repair, and not the next', async () => {
  const { cores, room, both } = await two()
  let fail = (_reason: Error) => {}
  // Hands the promise's reject function to the test. Nothing is awaited before `fail` is called,
  // so leave() has to reach this stop synchronously.
  cores[0].onStop = () => new Promise((_resolve, reject) => (fail = reject))
  const left = room.leave()
  const run = runMaintenanceAcross(both, async () => repaired)
  const refused = run()
  // The pending stop keeps its own promise; only later stops use this one and succeed.
  cores[0].onStop = async () => {}
  fail(new Error('无法连接组网服务，未能确认组网核心已停止'))
  await expect(refused).rejects.toThrow('无法连接组网服务')
  expect(await run()).toBe(repaired)
  expect(results(room)).toEqual(['acquire_failed', 'succeeded'])
  expect(await left).toBeNull()
  await room.shutdown()
})

test('one network that is busy with another repair releases the other', async () => {
  const { room, idle, both } = await two()
  // The repair below uses a fresh random id, so it can't join the maintenance held under this one.
  await idle.beginMaintenance('other')
  const repair = vi.fn(async () => repaired)
  await expect(runMaintenanceAcross(both, repair)()).rejects.toThrow('组网维护已在进行')
  expect(repair).not.toHaveBeenCalled()
  expect([results(room), room.maintenance]).toEqual([['failed'], null])
  await room.shutdown()
})

test('at quit both cores are down before the helper cleans up', async () => {
  const { cores, host, both } = await two()
  const runningAtCleanup: boolean[] = []
  host.cleanup.mockImplementation(async () => void runningAtCleanup.push(cores[0].running))
  cores[0].onStop = slowly
  const quit = shutdownAcross(both, 6_000)
  // Exactly the time that the slow stop needs, and still below the limit of 6 s.
  await vi.advanceTimersByTimeAsync(5_000)
  await quit
  expect(runningAtCleanup).toEqual([false, false])
})
