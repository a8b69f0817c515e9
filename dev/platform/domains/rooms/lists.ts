import type {
  PendingRating,
  QuickMatchRoom,
  RecentRoom,
  RoomRating,
  RoomStats,
} from '@vostrala/api/records/rooms'
import type { Call } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { gameTags } from '../../world/games'
import type { User } from '../../world/people'
import type { Room } from '../../world/rooms'
import { gameExp } from '../person'
import { isBlockedBetween } from '../social'
import { findRoom, hostedRoom, seatOf } from './lookup'
import type { RoomPushes } from './pushes'
import { roomSummary } from './records'

export const MAX_TAGS = 4
/** The games for which a server can be rented. */
export const cloudGames = ['方块纪元']

/** The lobby, and all other lists and searches of rooms. */
export function roomListRoutes(world: World, api: Routes, pushes: RoomPushes) {
  const rated = new Set<string>()
  const open = () => [...world.rooms.values()].filter((room) => !room.closed)
  const total = (room: Room) =>
    room.seats.reduce((sum, seat) => sum + gameExp(world.user(seat.user_id), room.game), 0)

  const orders: Record<string, (room: Room) => number> = {
    points: total,
    newest: (room) => Date.parse(room.created_at),
    players: (room) => room.seats.length,
    vacancy: (room) => room.max_players - room.seats.length,
    latency: (room) => -room.id,
    rating: (room) => world.user(room.host_user_id)?.host_rating ?? 0,
  }

  function visible(call: Call, viewer: User): Room[] {
    const { query } = call
    const code = query.get('code')
    if (code) return open().filter((room) => room.code === code.toUpperCase())
    const tags = (query.get('tags') ?? '').split(',').filter(Boolean)
    const game = query.get('game')
    return open()
      .filter((room) => room.club_id === (Number(query.get('club_id')) || null))
      .filter((room) => !game || room.game === game)
      .filter((room) => tags.every((tag) => room.tags.includes(tag)))
      .filter((room) => !room.locked || query.get('hide_locked') !== 'true')
      .filter((room) => !room.password || query.get('hide_password') !== 'true')
      .filter((room) => !isBlockedBetween(world, viewer.id, room.host_user_id))
  }

  api.signedIn('GET /rooms', (call, user) => {
    const order = orders[call.query.get('sort') ?? ''] ?? total
    const sorted = visible(call, user).sort((one, other) => order(other) - order(one))
    return call.page(
      sorted.map((room) => roomSummary(world, room, user)),
      50,
    )
  })

  api.signedIn('GET /rooms/stats', (): RoomStats => {
    const games: Record<string, { players: number; rooms: number }> = {}
    for (const room of open()) {
      const entry = (games[room.game] ??= { players: 0, rooms: 0 })
      entry.players += room.seats.length
      entry.rooms++
    }
    const total_players = Object.values(games).reduce((sum, game) => sum + game.players, 0)
    return { total_players, total_rooms: open().length, games }
  })

  api.signedIn('GET /rooms/match', (call, user) => ({
    items: visible(call, user)
      .filter((room) => !room.locked && !room.password && room.seats.length < room.max_players)
      .slice(0, 3)
      .map((room): QuickMatchRoom => ({
        ...roomSummary(world, room, user),
        room_avg_exp: room.seats.length ? Math.round(total(room) / room.seats.length) : 0,
      })),
  }))

  api.signedIn('GET /rooms/by-code/{code}', (call) => {
    const code = call.param('code').toUpperCase()
    // Closed rooms are found, too, so that the client can explain why an old invitation doesn't work.
    const room = [...world.rooms.values()].findLast((entry) => entry.code === code)
    return room ? { id: room.id } : refuse(404, 'room_not_found', '没有这个房间号')
  })

  api.signedIn('GET /rooms/{id}/invite-preview', (call, user) =>
    roomSummary(world, findRoom(world, call.id()), user),
  )

  /** One row for each room that the user has entered, the latest entry first. */
  api.signedIn('GET /rooms/recent', (call, user) => {
    const rows = [...world.rooms.values()].flatMap((room): RecentRoom[] => {
      const visits = room.departures.filter((entry) => entry.user_id === user.id)
      const seat = seatOf(room, user.id)
      const last = visits.at(-1)
      const joined_at = seat ? new Date(seat.joined_at).toISOString() : last?.joined_at
      if (!joined_at) return []
      const { id, code, title, game, club_id, host_user_id, max_players, locked, closed } = room
      return [
        {
          id,
          code,
          title,
          game,
          status: closed ? 'closed' : 'open',
          closed_at: closed?.at,
          closed_reason: closed?.reason ?? '',
          joined_at,
          left_at: seat ? undefined : last?.left_at,
          kicked_at: !seat && last?.kicked ? last.left_at : undefined,
          rejoin_banned: visits.some((visit) => visit.banned),
          player_count: room.seats.length,
          max_players,
          locked,
          host_user_id,
          host_nickname: world.user(host_user_id)?.nickname ?? '',
          club_id,
          club_name: world.club(club_id)?.name ?? '',
        },
      ]
    })
    return call.page(
      rows.sort((one, other) => other.joined_at.localeCompare(one.joined_at)),
      5,
    )
  })

  api.signedIn('GET /room-games', (call) => ({
    items: world.games
      .filter(({ code }) => call.query.get('mode') !== 'cloud' || cloudGames.includes(code))
      .map(({ code, name, logo_url }) => ({ code, name, logo_url })),
  }))

  api.signedIn('GET /game-tags', (call) => ({
    items: (gameTags[call.query.get('game') ?? ''] ?? []).map((tag, index) => ({ id: index + 1, tag })),
    max_per_room: MAX_TAGS,
  }))

  api.signedIn('POST /rooms/{id}/tags', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    room.tags = call.texts('tags').slice(0, MAX_TAGS)
    pushes.state(room, { tags: room.tags })
    return { tags: room.tags }
  })

  api.signedIn('GET /rooms/pending-ratings', (_call, user) => ({
    items: [...world.rooms.values()].flatMap((room): PendingRating[] => {
      const visit = room.departures.findLast((entry) => entry.user_id === user.id)
      const done = rated.has(`${user.id}/${room.id}`) || room.host_user_id === user.id
      if (!visit || done || seatOf(room, user.id)) return []
      const { id, title, game, host_user_id } = room
      return [
        {
          room_id: id,
          title,
          game,
          host_user_id,
          link_mode: 'p2p',
          latency_ms: 32,
          left_at: visit.left_at,
        },
      ]
    }),
  }))

  api.signedIn('POST /rooms/{id}/rate', (call, user): RoomRating => {
    const room = findRoom(world, call.id())
    const score = call.number('score') ?? 0
    if (score < 1 || score > 5) refuse(400, 'invalid_argument', '请选择 1 到 5 星')
    rated.add(`${user.id}/${room.id}`)
    const host = world.user(room.host_user_id)
    if (host) {
      const sum = host.host_rating * host.host_rating_count + score
      host.host_rating = Math.round((sum / ++host.host_rating_count) * 10) / 10
    }
    return {
      id: world.nextId(),
      room_id: room.id,
      score,
      comment: call.text('comment'),
      link_mode: call.text('link_mode'),
      latency_ms: call.number('latency_ms'),
      voice_score: call.number('voice_score'),
      network_score: call.number('network_score'),
      created_at: world.clock.iso(),
    }
  })
}
