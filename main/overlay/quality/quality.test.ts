import { expect, test, vi } from 'vitest'
import type { OverlayController } from '../controller'
import { roomTarget, TCP_RELAY, UDP_RELAY } from '../scripted-network.fixture'
import { network, online, seconds, useFakeTime } from '../watched-room.fixture'

useFakeTime()

const lossy = { rtt_ms: 60, p95_ms: 300, jitter_ms: 9, loss_pct: 12, up_loss_pct: 0, sent: 50, received: 44 }
const measured = (sent: number) => ({
  qualityConfigure: async () => ({ anchor: null, node: lossy, listening: true }),
  qualityProbeTcp: async () => ({ sent, loss_pct: 0, rtt_ms: 50 }),
})
const qualityLease = { quality: { peer_port: 4000, echo: ['r1.example:7'] } }

test('a room that loses too much on UDP moves onto TCP without being dropped', async () => {
  const mixed = { name: 'mixed', peers: [UDP_RELAY, TCP_RELAY] }
  const target = roomTarget({ ...qualityLease, transport: { ladder: [mixed] } }, { isHost: true })
  const { core, overlay, reports } = await online(target, measured(3))
  await seconds(40)
  expect(core.swaps).toEqual([{ add: [], remove: [UDP_RELAY] }])
  expect(overlay.current()).toMatchObject({ phase: 'degraded', rungName: 'mixed' })
  expect([core.starts.length, core.stops]).toEqual([1, 0])
  expect(reports).toHaveLength(2)
})

test('error correction that keeps the anchor clean is left to do its work', async () => {
  const [udp, tcp] = roomTarget().lease.transport.ladder
  const transport = { ladder: [{ ...udp!, fec_enabled: true }, tcp!], forced_relay: true }
  const anchor = { ...lossy, loss_pct: 0, p95_ms: 70 }
  const { core } = await online(roomTarget({ ...qualityLease, transport }), {
    ...measured(3),
    qualityConfigure: async () => ({ anchor, node: lossy, listening: true }),
  })
  await seconds(100)
  expect(core.swaps).toEqual([])
})

test('a room that moved to TCP stays there through a rotation and a restart, for five minutes', async () => {
  const [udp, tcp] = roomTarget().lease.transport.ladder
  const leased = (epoch: number, relay: string) => {
    const transport = { ladder: [udp!, { ...tcp!, peers: [relay] }], forced_relay: true }
    return roomTarget({ ...qualityLease, epoch, transport })
  }
  const { core, overlay } = await online(leased(1, TCP_RELAY), measured(3))
  await seconds(40)
  overlay.want(leased(2, 'tcp://r2.example:11010'))
  await seconds(2)
  expect(core.swaps.at(-1)).toEqual({ add: ['tcp://r2.example:11010'], remove: [TCP_RELAY] })
  expect(overlay.current()).toMatchObject({ epoch: 2, qualityContext: { epoch: 2, node_protocol: 'tcp' } })
  core.exit()
  await seconds(300)
  core.exit()
  await seconds(10)
  expect(core.starts.map((start) => start.rung)).toEqual(['udp', 'tcp-relay', 'udp'])
})

const forcedRelay = (epoch: number) =>
  roomTarget({ ...qualityLease, epoch, transport: { ...roomTarget().lease.transport, forced_relay: true } })

test.each<[string, (overlay: OverlayController) => unknown]>([
  ['a new lease epoch', (overlay) => overlay.want(forcedRelay(2))],
  [
    'a declined repair',
    async (overlay) => (await overlay.beginMaintenance('m'))({ ok: false, stage: 'client', cancelled: true }),
  ],
])('a swap to TCP that %s overtakes is published and locked all the same', async (_case, overtake) => {
  const { core, overlay } = await online(forcedRelay(1), measured(3))
  core.updateConnectors = async () => {
    void overtake(overlay)
    return true
  }
  await seconds(40)
  expect(overlay.current()).toMatchObject({ phase: 'degraded', rung: 1, rungName: 'enhanced-tcp-qos' })
  core.exit()
  await seconds(10)
  expect(core.starts.map((start) => start.rung)).toEqual(['udp', 'tcp-relay'])
})

test.each<[string, boolean, number, string[]]>([
  ['a forced relay restarts on TCP and stays there', false, 3, ['udp', 'tcp-relay']],
  ['a host is never restarted', true, 3, ['udp']],
  ['too few answers over TCP change nothing', false, 2, ['udp']],
])('without a hot swap, %s', async (_case, isHost, sent, rungs) => {
  const ladder = roomTarget().lease.transport.ladder
  const target = roomTarget({ ...qualityLease, transport: { ladder, forced_relay: true } }, { isHost })
  const { core, overlay } = await online(target, measured(sent))
  core.updateConnectors = async () => false
  await seconds(100)
  expect(core.starts.map((start) => start.rung)).toEqual(rungs)
  expect(overlay.current().phase).toBe(rungs.length > 1 ? 'degraded' : 'online')
})

test('a rotation of relays keeps the core, and the state names the new epoch', async () => {
  const { core, overlay } = await online()
  const ladder = [{ name: 'udp', peers: ['udp://r2.example:11010'], proto: 'udp' as const }]
  overlay.want(roomTarget({ epoch: 2, transport: { ladder } }))
  await seconds(1)
  expect(core.swaps).toEqual([{ add: ['udp://r2.example:11010'], remove: [UDP_RELAY] }])
  expect(overlay.current()).toMatchObject({ phase: 'online', epoch: 2 })

  overlay.want(roomTarget({ epoch: 3, config: { network_name: 'other' } }))
  await seconds(2)
  expect(core.starts).toHaveLength(2)
})

test('those who follow traces and quality evidence cannot disturb the room', async () => {
  const { overlay, phases } = network(measured(3))
  const broken = vi.fn(() => {
    throw new Error('disk full')
  })
  overlay.on('trace', broken).on('diagnostic-quality', broken)
  overlay.want(roomTarget(qualityLease))
  await seconds(4)
  expect(broken).toHaveBeenCalledWith(expect.objectContaining({ room_id: '42', node_protocol: 'udp' }))
  expect(phases).toEqual(['preparing', 'connecting', 'online'])
})
