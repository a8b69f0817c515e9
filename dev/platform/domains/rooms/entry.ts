import type { Call } from '../../http/call'
import { refuse, refuseField } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { gameTags } from '../../world/games'
import type { User } from '../../world/people'
import { createRoom, createSeat, type Room } from '../../world/rooms'
import type { Chat } from '../chat/service'
import { isMemberAnywhere, membershipState } from '../clubs/access'
import { isBlockedBetween } from '../social'
import { cloudGames, MAX_TAGS } from './lists'
import { findRoom, hostedRoom, memberIds, roomOf, seatOf } from './lookup'
import type { RoomPushes } from './pushes'
import { pointsError, roomDetail } from './records'
import { settleStay } from './settle'

/** Refuses a new room with invalid settings. Its name, game and size are checked elsewhere. */
function demandSettings(world: World, call: Call) {
  const game = call.text('game')
  if (call.text('mode') === 'cloud') {
    if (!world.settings.features.cloud_hosts) refuse(403, 'feature_disabled', '云主机暂未开放')
    if (!cloudGames.includes(game)) refuseField('game', '这个游戏不支持云主机模式')
  }
  if (call.text('password').length > 16) refuseField('password', '房间密码最多 16 个字')
  const tags = call.texts('tags')
  if (tags.length > MAX_TAGS || tags.some((tag) => !gameTags[game]?.includes(tag)))
    refuseField('tags', '玩法标签不可用')
  if ((call.number('min_points') ?? 0) > (call.number('max_points') ?? Infinity))
    refuseField('min_points', '最低积分不能高于最高积分')

  const [eventId, matchId] = [call.number('event_id'), call.number('match_id')]
  if (!eventId) return
  const event = world.events.find(({ id, club_id }) => id === eventId && club_id === call.number('club_id'))
  if (!event) refuseField('event_id', '这场比赛不能开房')
  if (event.game !== game) refuseField('game', '游戏要跟随比赛')
  if (matchId && !world.matches.some(({ id, event_id }) => id === matchId && event_id === eventId))
    refuseField('match_id', '这个场次不属于这场比赛')
}

/** Opening, entering, leaving and closing rooms. */
export function createEntry(
  world: World,
  api: Routes,
  chat: Chat,
  pushes: RoomPushes,
  onNewHost: (room: Room) => void,
) {
  const elsewhere = (user: User, room?: Room) => {
    const current = roomOf(world, user.id)
    if (current && current !== room) refuse(409, 'already_in_room', `你还在「${current.title}」里，请先退出`)
  }

  /** Refuses users without access. Staff needs no membership, password or free place, but must confirm the entry. */
  function demandAccess(call: Call, user: User, room: Pick<Room, 'club_id' | 'event_id'>, extra = '') {
    const confirmed = call.flag('club_staff_confirmed')
    const registered = world.registrations.some(
      (entry) =>
        entry.event_id === room.event_id &&
        entry.user_id === user.id &&
        ['confirmed', 'checked_in'].includes(entry.status),
    )
    if (room.event_id && registered) return
    const state = room.club_id && membershipState(world, user.id, room.club_id)
    // Members can also open a room for an event, but only the event's players can enter it.
    const playersOnly = room.event_id && 'seats' in room
    const member = playersOnly ? false : state ? state === 'active' : isMemberAnywhere(world, user.id)
    if (member && !extra) return
    if (world.isStaff(user.id, room.club_id)) {
      if (confirmed) return
      refuse(409, 'club_staff_confirmation_required', `${extra}将使用俱乐部管理权限加入。`)
    }
    if (member) return
    if (room.event_id) refuse(403, 'event_registration_required', '只有已确认的参赛者可以加入')
    if (!room.club_id) refuse(403, 'membership_required', '开通任一俱乐部会员后可以进入野球场')
    if (state === 'banned') refuse(403, 'club_banned', '你已被该俱乐部封禁')
    if (state === 'expired') refuse(403, 'club_membership_expired', '你的俱乐部会员已到期')
    refuse(403, 'club_membership_required', '开通俱乐部会员后可以加入')
  }

  function demandEntry(call: Call, user: User, room: Room) {
    if (room.closed) refuse(409, 'room_closed', '房间已解散')
    if (room.departures.some((entry) => entry.user_id === user.id && entry.banned)) {
      refuse(403, 'room_banned', '房主不允许你再次加入')
    }
    if (isBlockedBetween(world, user.id, room.host_user_id)) refuse(403, 'room_forbidden', '无法加入这间房')
    const isHost = room.host_user_id === user.id
    if (room.locked && !isHost) refuse(403, 'room_locked', '房主已锁门，暂时无法加入')
    const full = room.seats.length >= room.max_players
    const staff = world.isStaff(user.id, room.club_id)
    if (full && !staff) refuse(409, 'room_full', '房间已满员')
    if (!isHost) demandAccess(call, user, room, full ? '房间已满，' : '')
    const error = isHost ? '' : pointsError(room, user)
    if (error) refuse(400, 'points_out_of_range', error)
    const skipsPassword = isHost || (staff && call.flag('club_staff_confirmed'))
    if (room.password && !skipsPassword && call.text('password') !== room.password) {
      refuse(403, 'forbidden', call.text('password') ? '房间密码不正确' : '请输入房间密码')
    }
  }

  function handOver(room: Room, userId: number) {
    room.host_user_id = userId
    pushes.state(room, { host_user_id: userId })
    onNewHost(room)
  }

  function seat(room: Room, user: User) {
    room.seats.push(createSeat(user.id, world.clock.now()))
    chat.announce(room.id, 'join', user.id)
    pushes.members(room)
  }

  function close(room: Room, reason = '') {
    const people = memberIds(room)
    room.departures.push(
      ...room.seats.map((entry) => ({
        user_id: entry.user_id,
        kicked: false,
        banned: false,
        joined_at: new Date(entry.joined_at).toISOString(),
        left_at: world.clock.iso(),
      })),
    )
    room.closed = { reason, at: world.clock.iso() }
    room.seats = []
    chat.dropUnread(room.id, people)
    pushes.state(room, { status: 'closed', closed_reason: reason }, people)
  }

  function unseat(room: Room, userId: number, how: { kicked?: boolean; banned?: boolean } = {}) {
    const left = seatOf(room, userId)
    if (!left) return
    room.seats = room.seats.filter((entry) => entry !== left)
    chat.dropUnread(room.id, [userId])
    room.departures.push({
      user_id: userId,
      kicked: how.kicked ?? false,
      banned: how.banned ?? false,
      joined_at: new Date(left.joined_at).toISOString(),
      left_at: world.clock.iso(),
    })
    if (!room.seats.length) return close(room)
    const heir = room.seats[0]?.user_id
    // If the host has left, the member who came first becomes the host, unless the room has a rented server.
    if (room.host_user_id === userId && room.mode === 'p2p' && heir) handOver(room, heir)
    chat.announce(room.id, how.kicked ? 'kick' : 'leave', userId)
    pushes.members(room)
  }

  api.signedIn('POST /rooms', (call, user) => {
    const title = call.text('title').trim()
    const size = call.number('max_players') ?? 8
    if (!title || title.length > 30) refuseField('title', '房间名要 1 到 30 个字')
    if (!world.games.some((game) => game.code === call.text('game'))) refuseField('game', '请选择游戏')
    if (!Number.isInteger(size) || size < 2 || size > 128) refuseField('max_players', '人数上限为 2 到 128')
    demandSettings(world, call)
    elsewhere(user)
    const club_id = call.number('club_id')
    const event_id = call.number('event_id')
    demandAccess(call, user, { club_id, event_id })
    const room = createRoom(world.clock, world.nextId(), {
      title,
      game: call.text('game'),
      club_id,
      event_id,
      match_id: event_id ? call.number('match_id') : null,
      host_user_id: user.id,
      max_players: size,
      min_points: call.number('min_points'),
      max_points: call.number('max_points'),
      password: call.text('password'),
      notice: call.text('notice'),
      tags: call.texts('tags'),
      force_relay: call.flag('force_relay'),
      mode: call.text('mode') === 'cloud' ? 'cloud' : 'p2p',
    })
    // A match can have only one room, so the new room replaces the old one.
    for (const other of world.rooms.values()) if (other.match_id === room.match_id) other.match_id = null
    world.rooms.set(room.id, room)
    seat(room, user)
    return roomDetail(world, room, user)
  })

  api.signedIn('POST /rooms/{id}/join', (call, user) => {
    const room = findRoom(world, call.id())
    if (!seatOf(room, user.id)) {
      elsewhere(user, room)
      demandEntry(call, user, room)
      seat(room, user)
    }
    return roomDetail(world, room, user)
  })

  api.signedIn('POST /rooms/{id}/leave', (call, user) => {
    const room = findRoom(world, call.id())
    const left = seatOf(room, user.id)
    if (!left) return { settled: false, exp: 0, minutes: 0, game: '', total_exp: 0, new_medals: [] }
    const settlement = settleStay(world, room, left, user)
    unseat(room, user.id)
    return settlement
  })

  api.signedIn('POST /rooms/{id}/dismiss', (call, user) => close(hostedRoom(world, call.id(), user)))

  api.signedIn('POST /rooms/{id}/kick', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    const target = call.number('user_id') ?? 0
    if (target === user.id) refuse(400, 'kick_self', '不能移出自己')
    unseat(room, target, { kicked: true, banned: call.flag('ban') })
    pushes.revoked(room, target)
    return roomDetail(world, room, user)
  })

  api.signedIn('POST /rooms/{id}/transfer', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    const target = call.number('user_id') ?? 0
    if (!seatOf(room, target)) refuse(400, 'not_in_room', '对方已经离开房间')
    handOver(room, target)
    pushes.members(room)
    return roomDetail(world, room, user)
  })

  api.signedIn('GET /rooms/{id}/departed', (call) => ({
    members: findRoom(world, call.id()).departures.map((entry) => ({
      ...entry,
      nickname: world.user(entry.user_id)?.nickname ?? '',
    })),
  }))

  return {
    /** Puts a user into a room without checking any rules. The user leaves any other room. */
    seat(roomId: number, userId: number) {
      const user = world.user(userId)
      if (!user) throw new Error(`no user ${userId}`)
      const before = roomOf(world, userId)
      if (before) unseat(before, userId)
      seat(findRoom(world, roomId), user)
    },
    unseat: (roomId: number, userId: number) => unseat(findRoom(world, roomId), userId),
    close: (roomId: number, reason?: string) => close(findRoom(world, roomId), reason),
  }
}

export type Entry = ReturnType<typeof createEntry>
