import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OverlayState } from '../../bridge'
import { createHelperLifecycle } from '../../main/helper/lifecycle'
import { createHelperManager, type HelperManager } from '../../main/helper/manager'
import { runMaintenanceAcross, shutdownAcross } from '../../main/overlay/across-controllers'
import { CoreBackend } from '../../main/overlay/backends/core-backend'
import { OverlayController } from '../../main/overlay/controller'
import { ManualClock, roomTarget, TCP_RELAY, UDP_RELAY } from '../../main/overlay/scripted-network.fixture'
import { startHelper, type DevHelper } from '.'

// Everything between the controller and the helper's socket is real. Only the room's clock is simulated.
vi.setConfig({ testTimeout: 30_000 })

const { ladder } = roomTarget().lease.transport
const target = roomTarget({
  transport: { ladder, forced_relay: true },
  requirements: { ip_broadcast: true, nic_priority: true },
  quality: { peer_port: 7, echo: ['192.0.2.1:7'] },
})

let clock: ManualClock
let helper: DevHelper
let manager: HelperManager
let room: OverlayController
let networkTest: OverlayController

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  clock = new ManualClock()
  helper = await startHelper({
    peers: () => [{ virtualIp: '10.126.126.101', nickname: '阿禾' }],
    now: clock.now,
  })
  manager = createHelperManager({
    platform: 'darwin',
    appVersion: '1.0.0',
    address: { endpoint: helper.env.VSL_DEV_HELPER_ENDPOINT!, token: helper.env.VSL_DEV_HELPER_TOKEN },
    isDevSession: false,
    install: (link) => ({
      doConnect: async () => link.client.connected() || (await link.tryOpen()),
      async repair() {
        helper.script.dropConnections()
        link.client.close()
        return { ok: await link.waitOpen(), stage: 'handshake' }
      },
    }),
    lifecycle: createHelperLifecycle(),
  })
  const create = () => {
    const core = new CoreBackend({
      host: manager,
      resourceDir: () => helper.env.VSL_DEV_RESOURCE_DIR!,
      platform: 'win32',
      canRepair: false,
      hasLocalVirtualIp: (ip) => ip === '127.0.0.1',
      clock,
    })
    return new OverlayController([core], manager, clock)
  }
  room = create()
  networkTest = create()
})
afterEach(async () => {
  await helper.stop()
  vi.restoreAllMocks()
})

/** Lets this many seconds pass for the room, and returns its state. */
async function after(seconds: number): Promise<OverlayState> {
  await room.reconcile()
  for (let passed = 0; passed < seconds; passed += 2) {
    clock.pass(2000)
    await room.reconcile()
  }
  return room.current()
}

async function goOnline() {
  room.want(target)
  expect(await after(2)).toMatchObject({ phase: 'online', virtualIp: '127.0.0.1' })
}

const calls = (name: string) =>
  helper.script.calls.filter(({ method }) => method === name).map(({ params }) => params)

test('a room goes online, shows who is there, and leaves nothing behind', async () => {
  await goOnline()
  const { peers, rxBytesPerSec, quality, commands } = await after(4)
  expect(peers.filter(({ entry }) => !entry)).toMatchObject([
    { nickname: '阿禾', virtualIp: '10.126.126.101', link: 'p2p', latencyMs: 20 },
  ])
  expect([rxBytesPerSec, quality?.node?.rtt_ms]).toEqual([24_000, 22])
  expect(commands?.core).toContain(UDP_RELAY)
  expect([calls('SettleNicMetric'), calls('EnableBroadcast')]).toEqual([[{}], [{ virtual_ip: '127.0.0.1' }]])

  await expect(room.leave()).resolves.toMatchObject({ phase: 'off', peers: [] })
  expect(helper.script.isCoreRunning()).toBe(false)
})

test('a lost status is admitted, and the room recovered on a new core', async () => {
  await goOnline()
  helper.script.isStatusLost = true
  expect(await after(32)).toMatchObject({ phase: 'unknown', virtualIp: null })
  expect(await after(30)).toMatchObject({ phase: 'connecting', errorClass: 'status_recovering' })
  expect(helper.script.isCoreRunning()).toBe(false)
  helper.script.isStatusLost = false
  expect(await after(8)).toMatchObject({ phase: 'online' })
  expect(calls('StartOverlay')).toHaveLength(2)
})

test('a connection to the helper that breaks costs the room nothing', async () => {
  await goOnline()
  helper.script.fail('Sample', 'drop', 3)
  expect(await after(70)).toMatchObject({ phase: 'online' })
  expect(calls('StartOverlay')).toHaveLength(1)
})

test('a core that exits comes back', async () => {
  await goOnline()
  helper.script.crashCore(['panicked at the first packet'])
  expect(await after(2)).toMatchObject({ phase: 'connecting', errorClass: 'core_panic', peers: [] })
  expect(await after(8)).toMatchObject({ phase: 'online' })
})

test('a rung that reaches nobody gives way to the next', async () => {
  helper.script.deadRungs.add('udp')
  room.want(target)
  expect(await after(24)).toMatchObject({ phase: 'connecting', rungName: 'udp' })
  expect(await after(4)).toMatchObject({ phase: 'degraded', rungName: 'tcp-relay' })
})

test('a room that loses too much on UDP moves to TCP on the same core', async () => {
  helper.script.isQualityBad = true
  await goOnline()
  expect(await after(24)).toMatchObject({ phase: 'degraded', rungName: 'enhanced-tcp-qos' })
  expect(calls('UpdateConnectors')).toEqual([{ add: [TCP_RELAY], remove: [UDP_RELAY] }])
  expect((await after(2)).quality?.node?.loss_pct).toBe(0)
  expect(calls('StartOverlay')).toHaveLength(1)
})

test("a room waits for the user's approval, and goes on by itself", async () => {
  helper.script.needsApproval = true
  room.want(target)
  expect(await after(20)).toMatchObject({ phase: 'failed', errorClass: 'needs_system_approval' })
  expect(calls('Satisfy')).toHaveLength(1)
  helper.script.needsApproval = false
  expect(await after(4)).toMatchObject({ phase: 'online' })
})

test('a repair of the helper releases both networks, and the room comes back', async () => {
  await goOnline()
  const runHelperRepair = runMaintenanceAcross([room, networkTest], manager.repairService)
  await expect(runHelperRepair()).resolves.toMatchObject({ ok: true })
  for (const overlay of [room, networkTest])
    expect(overlay.diagnosticHistory().events).toContainEqual(
      expect.objectContaining({ kind: 'maintenance_finished', result: 'succeeded' }),
    )
  expect(await after(2)).toMatchObject({ phase: 'online' })
  expect([calls('StopOverlayForAttempt').length, calls('StartOverlay').length]).toEqual([1, 2])
})

test('quitting ends at its limit while the stop hangs', async () => {
  await goOnline()
  helper.script.fail('StopOverlayForAttempt', 'hang', Infinity)
  const quit = shutdownAcross([room, networkTest], 2000)
  await vi.waitFor(() => expect(calls('StopOverlayForAttempt')).toHaveLength(1), { timeout: 10_000 })
  clock.pass(2000)
  await quit
  expect(console.warn).toHaveBeenCalledWith('[overlay] 退出清理超过 2000ms，放弃')
})
