import type {
  CloudGameStatus,
  CloudHost as CloudHostRow,
  CloudHostCatalog,
  CloudHostCreateRequest,
  CloudHostList,
} from '@vostrala/api/records/cloud-hosts'
import type { RoomCloudHostRef } from '@vostrala/api/records/rooms'
import { site } from '@vostrala/site'
import type { Call } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { SECOND } from '../../world/clock'
import type { CloudHost } from '../../world/cloud'
import type { User } from '../../world/people'
import type { Room } from '../../world/rooms'
import { cloudCatalog, groupOfVersion, listModpacks, modpackDetail } from './cloud-catalog'
import { findRoom, hostedRoom, seatedRoom } from './lookup'
import type { RoomPushes } from './pushes'

const LIMIT = 2
const CREATION = 8 * SECOND

/** Returns the host. Sets it to `ready` first if the time for its creation is over. */
function upToDate(world: World, host: CloudHost): CloudHost {
  if (host.status === 'creating' && Date.parse(host.created_at) + CREATION <= world.clock.now())
    host.status = 'ready'
  return host
}

/** The cloud host that a room shows its members. */
export function cloudReference(world: World, room: Room): RoomCloudHostRef | null {
  const host = world.cloudHosts.find((entry) => entry.id === room.cloud_host_id)
  if (!host) return null
  const { id, status, game_title, game_icon_url, game_port, lan_ip, owner_user_id } = upToDate(world, host)
  return {
    id,
    status,
    game_title,
    game_icon_url,
    owner_user_id,
    ...(status === 'ready' && { game_port, lan_ip }),
  }
}

export function cloudRoutes(world: World, api: Routes, pushes: RoomPushes) {
  const hostsOf = (user: User) => world.cloudHosts.filter((host) => host.owner_user_id === user.id)
  const activeCount = (user: User) => hostsOf(user).filter((host) => host.status !== 'failed').length
  const own = (id: number, user: User): CloudHost =>
    upToDate(
      world,
      hostsOf(user).find((host) => host.id === id) ?? refuse(404, 'cloud_host_not_found', '云主机不存在'),
    )
  const roomWith = (host: CloudHost) =>
    [...world.rooms.values()].find((room) => room.cloud_host_id === host.id && !room.closed)
  const askedRoom = ({ query }: Call) => findRoom(world, Number(query.get('room_id')))

  function cloudRoom(id: number, user: User): Room {
    if (!world.settings.features.cloud_hosts) refuse(403, 'feature_disabled', '云主机暂未开放')
    const room = hostedRoom(world, id, user)
    return room.mode === 'cloud' ? room : refuse(400, 'not_cloud_room', '这间房不是云主机模式')
  }

  const announce = (room: Room) => pushes.state(room, { cloud_host: cloudReference(world, room) })

  function bind(room: Room | undefined, hostId: number | null) {
    if (!room) return
    room.cloud_host_id = hostId
    announce(room)
  }

  function view(host: CloudHost, askedFor?: Room): CloudHostRow {
    const { id, status, game_title, created_at, failure_reason, lan_ip, game_port } = upToDate(world, host)
    const room = roomWith(host)
    return {
      id,
      status,
      game_title,
      created_at,
      failure_reason,
      lan_ip,
      game_port,
      compatible: !askedFor || askedFor.game === host.game,
      attached_room: room ? { id: room.id, title: room.title, player_count: room.seats.length } : null,
      web_url: status === 'ready' ? `https://${site.cloudGameDomain}/hosts/${id}` : '',
    }
  }

  api.signedIn('GET /cloud-hosts/catalog', (call): CloudHostCatalog => ({
    groups: cloudCatalog(askedRoom(call).game),
  }))
  api.signedIn('GET /cloud-hosts/modpacks', ({ query }) => listModpacks(query))
  api.signedIn('GET /cloud-hosts/modpacks/detail', ({ query }) =>
    modpackDetail(query.get('source'), query.get('pack_id'), query.get('loader')),
  )

  api.signedIn('GET /cloud-hosts', (call, user): CloudHostList => {
    const room = call.query.has('room_id') ? askedRoom(call) : undefined
    const items = hostsOf(user).map((host) => view(host, room))
    return { items: items.reverse(), active_count: activeCount(user), limit: LIMIT }
  })

  api.signedIn('POST /cloud-hosts', (call, user) => {
    const room = cloudRoom(call.number('room_id') ?? 0, user)
    if (activeCount(user) >= LIMIT) refuse(400, 'cloud_host_limit', `最多同时拥有 ${LIMIT} 台云主机`)
    const group = groupOfVersion(room.game, call.number('egg_type_id'))
    if (!group) refuse(400, 'invalid_egg_type', '没有这个服务端版本')
    const pack = call.body.modpack as CloudHostCreateRequest['modpack']
    const packVersions = pack && modpackDetail(pack.pack_source, pack.pack_id, pack.loader).versions
    if (packVersions && !packVersions.some(({ version_id }) => version_id === pack.pack_version_id))
      refuse(400, 'invalid_pack_version', '没有这个整合包版本')

    const id = world.nextId()
    const host: CloudHost = {
      id,
      owner_user_id: user.id,
      game: room.game,
      status: 'creating',
      game_title: pack?.pack_name || group.title,
      game_icon_url: group.icon_url,
      created_at: world.clock.iso(),
      failure_reason: '',
      lan_ip: `10.126.126.${(id % 50) + 2}`,
      game_port: 25_565,
    }
    world.cloudHosts.push(host)
    if (room.cloud_host_id === null) bind(room, id)
    world.life.later(CREATION + SECOND, CREATION + SECOND, () => bind(roomWith(host), id))
    return view(host, room)
  })

  api.signedIn('POST /cloud-hosts/{id}/retry', (call, user) => view(own(call.id(), user)))

  api.signedIn('POST /cloud-hosts/{id}/open', (call, user) => {
    const host = own(call.id(), user)
    if (host.status !== 'ready') refuse(409, 'cloud_host_not_ready', '云主机还没有就绪')
    return { url: `https://${site.cloudPanelHost}/hosts/${host.id}` }
  })

  api.signedIn('DELETE /cloud-hosts/{id}', (call, user) => {
    const host = own(call.id(), user)
    bind(roomWith(host), null)
    world.cloudHosts.splice(world.cloudHosts.indexOf(host), 1)
  })

  api.signedIn('POST /rooms/{id}/cloud-host', (call, user) => {
    const room = cloudRoom(call.id(), user)
    const hostId = call.number('cloud_host_id')
    if (hostId !== null) {
      const host = own(hostId, user)
      if (host.status !== 'ready') refuse(409, 'cloud_host_not_ready', '云主机还没有就绪')
      if (host.game !== room.game) refuse(400, 'cloud_host_incompatible', '云主机与房间的游戏不匹配')
      if (roomWith(host) !== room) bind(roomWith(host), null)
    }
    bind(room, hostId)
    return { cloud_host: cloudReference(world, room) }
  })

  api.signedIn('GET /rooms/{id}/cloud-host/game-status', (call, user): CloudGameStatus => {
    const { room } = seatedRoom(world, call.id(), user)
    const host = cloudReference(world, room)
    if (!host) return { state: 'unknown' }
    if (host.status !== 'ready') return { state: 'starting', host_status: 'creating' }
    return {
      state: 'online',
      host_status: 'running',
      mc: {
        motd: `§6§l${host.game_title}§r\n§a欢迎回来`,
        edition: 'java',
        icon: '',
        delay: 12,
        version: '1.20.1',
        online: room.seats.length,
        max: 20,
      },
    }
  })
}
