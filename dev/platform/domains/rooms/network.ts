import { createHash } from 'node:crypto'
import type { LadderRung, NetQualityRows, RoomNetLease } from '@vostrala/api/records/net'
import type { Call } from '../../http/call'
import { refuse, refuseField } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { MINUTE } from '../../world/clock'
import type { User } from '../../world/people'
import { simulatedQuality, type Room, type Seat } from '../../world/rooms'
import { teammateOf, type NetworkPeer } from '../../world/teammates'
import { findRoom, memberIds, seatedRoom, seatOf } from './lookup'
import type { RoomPushes } from './pushes'

/** The backends that can build our networks, the preferred one first. */
const BACKENDS = ['zivevu', 'mock']

/** The peer that answers in the networks of network tests. */
export const TEST_PEER = '10.126.127.1'
const LEASE_LIFE = 10 * MINUTE
const MOST_EVENTS = 50
const QUALITY_PUSH_MS = 5000
/** The latency to the server for somebody who is alone in a room. */
const NODE_LATENCY_MS = 12

function ladder(relay: string, forced: boolean): LadderRung[] {
  const relays: LadderRung[] = [
    { name: 'udp-relay', peers: [`udp://${relay}`], relay: 'force', proto: 'udp' },
    { name: 'tcp-relay', peers: [`tcp://${relay}`], relay: 'force', proto: 'tcp' },
  ]
  const direct = {
    name: 'direct',
    peers: [`udp://${relay}`, `tcp://${relay}`],
    timeout_ms: 20_000,
  }
  return forced ? relays : [direct, ...relays]
}

/** Returns what the net core needs to join a network. All members of a network get the same name and secret. */
export function createLease(
  world: World,
  { provider, network, epoch, forced }: { provider: string; network: string; epoch: number; forced: boolean },
  user: User,
): RoomNetLease {
  return {
    provider,
    epoch,
    config: {
      network_name: network,
      network_secret: createHash('sha256').update(`local/${network}`).digest('hex'),
      hostname: user.nickname,
    },
    transport: { ladder: ladder(world.relay, forced), forced_relay: forced, randomize_port: true },
    requirements: { ip_broadcast: true, nic_priority: true },
    quality: { peer_port: 18_730, echo: [world.relay] },
    expires_at: world.clock.iso(LEASE_LIFE),
  }
}

/** Returns the backend that the client will use. Refuses clients without one, because they can't use a lease. */
export function demandBackend(call: Call): string {
  const offered = call.header('x-overlay-backends').split(',')
  const provider = BACKENDS.find((backend) => offered.includes(backend))
  return provider ?? refuse(400, 'overlay_backend_missing', '客户端缺少组网组件，请更新客户端')
}

const qualityRows = (room: Room): NetQualityRows => ({
  rows: room.seats.map((seat) => ({
    user_id: seat.user_id,
    target: seat.user_id === room.host_user_id ? 'node' : 'host',
    ...seat.quality,
  })),
})

/**
 * Rates a member's network by the lowest latency and loss in the rows [name, latency, loss, link]. A report also has
 * the results of probes, but on one machine they get no answer.
 */
function measure(peers: unknown[][]): Seat['quality'] {
  if (peers.length === 0) return simulatedQuality(NODE_LATENCY_MS, 0)
  const least = (at: number) =>
    Math.min(...peers.map((row) => row[at]).filter((value) => typeof value === 'number'))
  const [rtt, loss] = [least(1), least(2)]
  if (rtt === Infinity) return { measuring: true, grade: 0 }
  return simulatedQuality(Math.round(rtt), loss === Infinity ? 0 : loss)
}

function isTraceEvent(event: unknown): boolean {
  const { kind, at, data, ...rest } = Object(event) as Record<string, unknown>
  const isTime = typeof at === 'string' && Number.isFinite(Date.parse(at))
  return typeof kind === 'string' && isTime && data instanceof Object && Object.keys(rest).length === 0
}

function demandJoinReport(call: Call): void {
  if (!['online', 'failed'].includes(call.text('outcome'))) refuseField('outcome', '连接结果无效')
  for (const name of ['provider', 'rung_name', 'error_class', 'backend_version', 'platform'])
    if (typeof call.body[name] !== 'string') refuseField(name, '缺少上报内容')
  for (const name of ['rung', 'elapsed_ms'])
    if (!Number.isInteger(call.body[name])) refuseField(name, '需要整数')
}

export function roomNetworkRoutes(world: World, api: Routes, pushes: RoomPushes) {
  api.signedIn('POST /rooms/{id}/net/lease', (call, user) => {
    const provider = demandBackend(call)
    const { room } = seatedRoom(world, call.id(), user)
    if (room.host_user_id === user.id && !room.host_entered_at) {
      room.host_entered_at = world.clock.iso()
      pushes.lobby(room)
    }
    const forced = room.force_relay || call.flag('force_relay')
    return createLease(world, { provider, network: `room-${room.id}`, epoch: room.epoch, forced }, user)
  })

  api.signedIn('POST /rooms/{id}/net/report', (call, user) => {
    const { room, seat } = seatedRoom(world, call.id(), user)
    if (call.text('kind') === 'join') demandJoinReport(call)
    const sample = call.body.sample as { virtual_ip?: unknown } | undefined
    const address = sample?.virtual_ip
    if (typeof address === 'string' && address && address !== seat.virtual_ip) {
      seat.virtual_ip = address
      pushes.members(room)
    }
    return {}
  })

  api.signedIn('POST /rooms/{id}/net/events', (call, user) => {
    const room = findRoom(world, call.id())
    // The last events of a stay arrive after the user has left, so users who were in the room before are accepted, too.
    const wasHere = seatOf(room, user.id) || room.departures.some(({ user_id }) => user_id === user.id)
    if (!wasHere) refuse(403, 'not_in_room', '你不在这个房间里')
    const { events } = call.body
    if (!Array.isArray(events) || events.length > MOST_EVENTS || !events.every(isTraceEvent))
      refuseField('events', '网络事件不合法')
  })

  api.signedIn('GET /rooms/{id}/net/quality', (call, user) =>
    qualityRows(seatedRoom(world, call.id(), user).room),
  )

  api.signedIn('POST /rooms/{id}/net/quality', (call, user) => {
    const { room, seat } = seatedRoom(world, call.id(), user)
    const { v, peers } = call.body
    if (v !== 1 || !Array.isArray(peers) || !peers.every(Array.isArray))
      return refuseField('peers', '质量上报不合法')
    seat.quality = measure(peers)
    return qualityRows(room)
  })

  const qualityPushes = setInterval(() => {
    for (const room of world.rooms.values())
      world.hub.push(memberIds(room), {
        type: 'push.room.netq',
        room_id: room.id,
        quality: qualityRows(room),
      })
  }, QUALITY_PUSH_MS).unref()

  return {
    stop: () => clearInterval(qualityPushes),
    /** The teammates whom a net core with this lease's config would find. */
    peers({ network_name }: RoomNetLease['config']): NetworkPeer[] {
      const name = String(network_name)
      if (name.startsWith('test-')) {
        return [{ virtualIp: TEST_PEER, nickname: '测试节点', latencyMs: 21, lossPct: 0, link: 'p2p' }]
      }
      const room = world.rooms.get(Number(name.replace('room-', '')))
      return (room?.seats ?? []).flatMap(({ user_id, link: changed }) => {
        const teammate = teammateOf(user_id)
        if (!teammate) return []
        const { virtualIp, latencyMs, lossPct, link } = { ...teammate, ...changed }
        return [{ virtualIp, latencyMs, lossPct, link, nickname: world.user(user_id)?.nickname ?? '' }]
      })
    },
  }
}
