import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LadderRung } from '@vostrala/api/records/net'
import { createHelperLifecycle } from '../../main/helper/lifecycle'
import { createHelperManager, type HelperManager } from '../../main/helper/manager'
import { OverlayController } from '../../main/overlay/controller'
import { CoreBackend } from '../../main/overlay/core-backend'
import { runMaintenanceAcross, shutdownTogether } from '../../main/overlay/together'
import { startHelper, type DevHelper } from '.'

/** The room's network lives this much faster than the helper that it talks to. */
const SPEED = 40
const clock = {
  wall: () => Date.now(),
  now: () => performance.now() * SPEED,
  every(ms: number, run: () => void) {
    const timer = setInterval(run, ms / SPEED)
    return () => clearInterval(timer)
  },
  after(ms: number, run: () => void) {
    const timer = setTimeout(run, ms / SPEED)
    return () => clearTimeout(timer)
  },
}

const ladder: LadderRung[] = [
  { name: 'udp', peers: ['udp://entry:1'], proto: 'udp', relay: 'force' },
  { name: 'tcp', peers: ['tcp://entry:1'], proto: 'tcp', relay: 'force' },
]
const target = {
  roomId: '7',
  lease: {
    provider: 'zivevu',
    epoch: 1,
    config: {},
    transport: { ladder, forced_relay: true },
    requirements: {},
    quality: { peer_port: 7, echo: ['192.0.2.1:7'] },
    expires_at: '',
  },
}

let helper: DevHelper
let manager: HelperManager
let room: OverlayController
let networkTest: OverlayController

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  helper = await startHelper({ peers: () => [{ virtualIp: '10.126.126.101', nickname: '阿禾' }] })
  manager = createHelperManager({
    platform: 'darwin',
    version: '1.0.0',
    address: { endpoint: helper.env.VSL_DEV_HELPER_ENDPOINT!, token: helper.env.VSL_DEV_HELPER_TOKEN },
    isDevSession: false,
    install: (link) => ({
      connect: async () => link.client.connected() || (await link.tryOpen()),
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
      platform: 'linux',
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
  await shutdownTogether([room, networkTest], 20_000)
  await helper.stop()
  vi.restoreAllMocks()
})

const reach = (state: object) =>
  vi.waitFor(() => expect(room.current()).toMatchObject(state), { timeout: 10_000, interval: 5 })
const members = () => room.current().peers.filter(({ entry }) => !entry)

test('a room goes online, shows who is there, and leaves nothing behind', async () => {
  room.want(target)
  await reach({ phase: 'online', virtualIp: '127.0.0.1' })
  expect(members()).toMatchObject([{ nickname: '阿禾', virtualIp: '10.126.126.101', link: 'p2p' }])
  await expect(room.leave()).resolves.toMatchObject({ phase: 'off' })
  expect(helper.script.isCoreRunning()).toBe(false)
})

test('waits for the approval of the user, and goes on by itself', async () => {
  helper.script.needsApproval = true
  room.want(target)
  await reach({ phase: 'failed', errorClass: 'needs_system_approval' })
  helper.script.needsApproval = false
  await reach({ phase: 'online' })
})

test('tries the next way when one reaches nobody', async () => {
  helper.script.deadRungs.add('udp')
  room.want(target)
  await reach({ phase: 'degraded', rungName: 'tcp' })
})

test('comes back after its core died, and after the helper lost sight of it', async () => {
  room.want(target)
  await reach({ phase: 'online' })
  helper.script.crashCore(['panicked at the first packet'])
  await reach({ phase: 'connecting', errorClass: 'core_panic' })
  await reach({ phase: 'online' })
  helper.script.isStatusLost = true
  await reach({ phase: 'unknown' })
  helper.script.isStatusLost = false
  await reach({ phase: 'online' })
})

test('moves to TCP when UDP loses too much', async () => {
  helper.script.isQualityBad = true
  room.want(target)
  await reach({ phase: 'degraded', rungName: 'enhanced-tcp-qos' })
})

test('a repair of the helper lets the room come back, and holds up no other network', async () => {
  room.want(target)
  await reach({ phase: 'online' })
  const before = helper.script.calls.filter(({ method }) => method === 'StartOverlay').length
  const runHelperRepair = runMaintenanceAcross([room, networkTest], manager.repairService)
  await expect(runHelperRepair()).resolves.toMatchObject({ ok: true })
  await vi.waitFor(() => {
    const starts = helper.script.calls.filter(({ method }) => method === 'StartOverlay')
    expect(starts).toHaveLength(before + 1)
  })
  await reach({ phase: 'online' })
  expect([room.maintenance, networkTest.maintenance]).toEqual([null, null])
})

test('quits in time while the core refuses to stop', async () => {
  room.want(target)
  await reach({ phase: 'online' })
  helper.script.fail('StopOverlayForAttempt', 'hang', Infinity)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const startedAt = performance.now()
  await shutdownTogether([room, networkTest], 2000)
  expect(performance.now() - startedAt).toBeLessThan(1000)
})
