import type {
  CloudGameStatus,
  CloudHost as CloudHostRow,
  CloudHostCatalog,
} from '@vostrala/api/records/cloud-hosts'
import type { RoomCloudHostRef } from '@vostrala/api/records/rooms'
import { site } from '@vostrala/site'
import type { Call } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { SECOND } from '../../world/clock'
import { partnerPicture, type CloudHost } from '../../world/cloud'
import type { User } from '../../world/people'
import type { Room } from '../../world/rooms'
import { findRoom, hostedRoom } from './lookup'
import type { RoomPushes } from './pushes'

const LIMIT = 2
const CREATION = 8 * SECOND

const packs = [
  '空岛余晖',
  '工业黄昏',
  '魔法学院',
  '废土重启',
  '轻量生存',
  '蒸汽群岛',
  '深林探险',
  '红石工坊',
].map((name, index) => ({
  source: index % 2 ? 'modrinth' : 'nimbrel',
  pack_id: `pack-${index + 1}`,
  chinese_name: name,
  desc: '开箱即用，进服就能玩。',
  icon_url: partnerPicture(`pack-${index}`),
  loaders: index % 2 ? ['fabric'] : ['forge'],
  game_versions: ['1.20.1', '1.19.2'],
  publish_url: '',
}))

const versions = (first: number) => [
  { id: first, version: '1.20.1', subver: '', prerelease: false },
  { id: first + 1, version: '1.19.2', subver: '', prerelease: false },
]
const server = (name: string, first: number) => ({
  name,
  desc: '',
  icon_url: partnerPicture(`server-${name}`),
  versions: versions(first),
})
const catalog: CloudHostCatalog = {
  groups: [
    {
      key: 'blocks',
      title: '方块纪元',
      icon_url: partnerPicture('blocks'),
      types: [
        { name: 'mc_vanilla', desc: '原版服务端', servers: [server('原版', 1)] },
        { name: 'mc_mod', desc: 'Forge 系模组', servers: [server('Forge', 11)] },
        { name: 'mc_fabric', desc: 'Fabric 系模组', servers: [server('Fabric', 21)] },
      ],
    },
  ],
}

/** The cloud host that a room shows its members. */
export function cloudReference(world: World, room: Room): RoomCloudHostRef | null {
  const host = world.cloudHosts.find((entry) => entry.id === room.cloud_host_id)
  if (!host) return null
  const { id, status, game_title, game_icon_url, game_port, lan_ip, owner_user_id } = host
  return { id, status, game_title, game_icon_url, game_port, lan_ip, owner_user_id }
}

export function cloudRoutes(world: World, api: Routes, pushes: RoomPushes) {
  const own = (call: Call, user: User): CloudHost =>
    world.cloudHosts.find((host) => host.id === call.id() && host.owner_user_id === user.id) ??
    refuse(404, 'cloud_host_not_found', '云主机不存在')

  function view(host: CloudHost): CloudHostRow {
    const room = [...world.rooms.values()].find((entry) => entry.cloud_host_id === host.id && !entry.closed)
    if (host.status === 'creating' && Date.parse(host.created_at) + CREATION < world.clock.now()) {
      host.status = 'ready'
    }
    return {
      ...host,
      compatible: true,
      attached_room: room ? { id: room.id, title: room.title, player_count: room.seats.length } : null,
      web_url: `https://${site.cloudGameDomain}/hosts/${host.id}`,
    }
  }

  api.signedIn('GET /cloud-hosts/catalog', () => catalog)

  api.signedIn('GET /cloud-hosts/modpacks', ({ query }) => {
    const [source, loader, name] = [query.get('source'), query.get('loader'), query.get('name') ?? '']
    const found = packs
      .filter((pack) => !source || source === 'cn' || pack.source === source)
      .filter((pack) => !loader || pack.loaders.includes(loader))
      .filter((pack) => pack.chinese_name.includes(name))
    const size = Number(query.get('per_page')) || 9
    const from = ((Number(query.get('page')) || 1) - 1) * size
    return { total_records: found.length, records: found.slice(from, from + size) }
  })

  api.signedIn('GET /cloud-hosts/modpacks/detail', ({ query }) => {
    const pack = packs.find((entry) => entry.pack_id === query.get('pack_id'))
    if (!pack) refuse(404, 'pack_not_found', '整合包不存在')
    return {
      versions: pack.game_versions.map((game_version, index) => ({
        version_id: `${pack.pack_id}-${index}`,
        version: `2.${index}`,
        loader: pack.loaders[0],
        game_version,
      })),
      source_url: '',
      donation_url: '',
    }
  })

  api.signedIn('GET /cloud-hosts', (_call, user) => {
    const items = world.cloudHosts.filter((host) => host.owner_user_id === user.id).map(view)
    return { items, active_count: items.length, limit: LIMIT }
  })

  api.signedIn('POST /cloud-hosts', (call, user) => {
    const mine = world.cloudHosts.filter((host) => host.owner_user_id === user.id)
    if (mine.length >= LIMIT) refuse(400, 'cloud_host_limit', `最多同时拥有 ${LIMIT} 台云主机`)
    const id = world.nextId()
    const pack = call.body.modpack as { pack_name?: string } | undefined
    const host: CloudHost = {
      id,
      owner_user_id: user.id,
      status: 'creating',
      game_title: pack?.pack_name ?? '方块纪元',
      game_icon_url: partnerPicture('blocks'),
      created_at: world.clock.iso(),
      failure_reason: '',
      lan_ip: `10.126.126.${(id % 50) + 2}`,
      game_port: 25_565,
    }
    world.cloudHosts.push(host)
    return view(host)
  })

  api.signedIn('POST /cloud-hosts/{id}/retry', (call, user) => {
    const host = own(call, user)
    Object.assign(host, { status: 'creating', failure_reason: '', created_at: world.clock.iso() })
    return view(host)
  })

  api.signedIn('POST /cloud-hosts/{id}/open', (call, user) => ({
    url: `https://${site.cloudPanelHost}/hosts/${own(call, user).id}`,
  }))

  api.signedIn('DELETE /cloud-hosts/{id}', (call, user) => {
    const host = own(call, user)
    world.cloudHosts.splice(world.cloudHosts.indexOf(host), 1)
  })

  api.signedIn('POST /rooms/{id}/cloud-host', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    room.cloud_host_id = call.number('cloud_host_id')
    pushes.state(room, { cloud_host: cloudReference(world, room) })
    return { cloud_host: cloudReference(world, room) }
  })

  api.signedIn('GET /rooms/{id}/cloud-host/game-status', (call): CloudGameStatus => {
    const host = cloudReference(world, findRoom(world, call.id()))
    if (!host) return { state: 'offline' }
    if (host.status !== 'ready') return { state: 'starting', host_status: 'creating' }
    return {
      state: 'online',
      host_status: 'running',
      mc: {
        motd: '§6萤火§r 生存服 §a在线',
        edition: 'java',
        icon: '',
        delay: 12,
        version: '1.20.1',
        online: 3,
        max: 20,
      },
    }
  })
}
