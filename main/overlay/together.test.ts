import { expect, test, vi } from 'vitest'
import type { RepairResult } from '../../bridge'
import { OverlayController } from './controller'
import { roomTarget, ScriptedBackend, willingHost } from './scripted-network'
import { runMaintenanceAcross, shutdownTogether } from './together'

const repaired: RepairResult = { ok: true, stage: 'handshake' }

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
  idle.want(roomTarget())
  await idle.reconcile()
  let startsBeforeBothWereDown: number | undefined
  cores[1].onStop = async () => {
    await new Promise((resolve) => setTimeout(resolve, 20))
    startsBeforeBothWereDown ??= cores[0].starts.length
  }
  const repair = vi.fn(async () => {
    await room.reconcile()
    expect(room.current().phase).toBe('online')
    return repaired
  })
  const run = runMaintenanceAcross(both, repair)
  const first = run()
  expect(run()).toBe(first)
  expect(await first).toBe(repaired)
  expect(repair).toHaveBeenCalledTimes(1)
  expect(startsBeforeBothWereDown).toBe(1)
  expect([results(room), results(idle)]).toEqual([['succeeded'], ['succeeded']])
  await vi.waitFor(() => expect(cores[0].starts).toHaveLength(2))
  await room.reconcile()
  await room.reconcile()
  expect(room.current().phase).toBe('online')
  await shutdownTogether(both, 2000)
})

test('a core that refuses to stop fails the repair but holds up nobody', async () => {
  const { cores, room, idle, both } = await two()
  cores[0].onStop = async () => {
    throw new Error('stuck')
  }
  await expect(runMaintenanceAcross(both, async () => repaired)()).rejects.toThrow('stuck')
  expect([room.maintenance, idle.maintenance]).toEqual([null, null])
  cores[0].onStop = async () => {}
  await room.shutdown()
})

test('a repair is not refused because of the failure that it is to mend', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { cores, room, both } = await two()
  let fail = (_reason: Error) => {}
  cores[0].onStop = () => new Promise((_resolve, reject) => (fail = reject))
  const left = room.leave()
  const result = runMaintenanceAcross(both, async () => repaired)()
  cores[0].onStop = async () => {}
  fail(new Error('无法连接组网服务，未能确认组网核心已停止'))
  expect(await result).toBe(repaired)
  expect(results(room)).toEqual(['acquire_failed', 'succeeded'])
  expect(await left).toBeNull()
  await room.shutdown()
})

test('one network that is busy with another repair releases the other', async () => {
  const { room, idle, both } = await two()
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
  cores[0].onStop = () => new Promise((resolve) => setTimeout(resolve, 20))
  await shutdownTogether(both, 2000)
  expect(runningAtCleanup).toEqual([false, false])
})
