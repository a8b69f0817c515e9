/*
 * Registers the routes that change a room's settings, plus those for reading it, inviting people
 * and rolling dice. The host's routes share one path: hostedRoom finds the room, the input is
 * checked, the room is changed, and pushes.state sends the new values to the members and refreshes
 * the lobby. A refusal ends the request and nothing is rolled back, so checks have to stand before
 * the first change to the room.
 */
import { refuse, refuseField } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { Room } from '../../world/rooms'
import type { Thread } from '../../world/threads'
import type { Chat } from '../chat/service'
import { findRoom, hostedRoom, seatedRoom } from './lookup'
import type { RoomPushes } from './pushes'
import { roomDetail, roomMatch } from './records'

/** What the host decides about the room. */
export function roomSettingRoutes(
  world: World,
  api: Routes,
  chat: Chat,
  pushes: RoomPushes,
  onInvited: (room: Room, userId: number) => void,
) {
  // This uses findRoom instead of seatedRoom, so users without a seat can read the room too.
  // roomDetail leaves out what only members get.
  api.signedIn('GET /rooms/{id}', (call, user) => roomDetail(world, findRoom(world, call.id()), user))

  api.signedIn('POST /rooms/{id}/lock', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    room.locked = call.flag('locked')
    pushes.state(room, { locked: room.locked })
    return { locked: room.locked }
  })

  api.signedIn('POST /rooms/{id}/relay', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    room.force_relay = call.flag('force_relay')
    // The epoch goes up with each call, even if the flag keeps its value.
    room.epoch++
    pushes.state(room, { force_relay: room.force_relay })
    return { force_relay: room.force_relay }
  })

  api.signedIn('POST /rooms/{id}/notice', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    // The length is checked before trimming, so spaces at the ends count towards the 500. An empty
    // notice is stored as an empty text, not as undefined, so roomDetail still marks members by
    // it.
    if (call.text('notice').length > 500) refuseField('notice', '公告最多 500 个字')
    room.notice = call.text('notice').trim()
    pushes.state(room, { notice: room.notice })
    return { notice: room.notice }
  })

  api.signedIn('POST /rooms/{id}/points', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    const [min_points, max_points] = [call.number('min_points'), call.number('max_points')]
    // Null passes, because it means no limit. Other values must be whole numbers from 0 to 2 ** 31
    // - 1, so 0 is accepted, while 1.5, -1 and 2147483648 are refused.
    if (
      [min_points, max_points].some(
        (end) => end !== null && !(Number.isInteger(end) && end >= 0 && end < 2 ** 31),
      )
    )
      refuseField('min_points', '积分需填写 0 到 2147483647 之间的整数')
    // Equal limits are allowed: 100 and 100 admit people with exactly 100 points.
    if (min_points !== null && max_points !== null && min_points > max_points) {
      refuseField('min_points', '最低积分不能高于最高积分')
    }
    // Both limits are replaced together, and a null clears the old one. People in the room keep
    // their seats, as nothing here compares them with the new limits.
    Object.assign(room, { min_points, max_points })
    pushes.state(room, { min_points, max_points })
    return { min_points, max_points }
  })

  api.signedIn('POST /rooms/{id}/streams', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    const url = call.text('url')
    if (!room.event_id) refuse(400, 'not_a_match_room', '只有比赛房可以设置直播')
    if (!/^https:\/\/./.test(url) || url.length > 300) refuseField('url', '请填写 https 地址')
    if (call.text('title').length > 80) refuseField('title', '标题最多 80 个字')
    const link = { id: world.nextId(), title: call.text('title'), url }
    room.stream_links.push(link)
    // Lists show only the first link, as `stream_url`. It is sent along because adding the first
    // link or deleting it changes that field too.
    pushes.state(room, { stream_links: room.stream_links, stream_url: room.stream_links[0]?.url ?? '' })
    chat.announce(room.id, 'stream', user.id)
    return link
  })

  api.signedIn('DELETE /rooms/{id}/streams/{linkID}', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    // An unknown id removes nothing and isn't refused, so repeating a delete leaves the same list.
    room.stream_links = room.stream_links.filter((link) => link.id !== call.id('linkID'))
    pushes.state(room, { stream_links: room.stream_links, stream_url: room.stream_links[0]?.url ?? '' })
  })

  api.signedIn('GET /rooms/{id}/matches', (call, user) => {
    const room = findRoom(world, call.id())
    return {
      items: world.matches
        .filter((match) => match.event_id === room.event_id)
        .map((match) => roomMatch(world, match, user)),
    }
  })

  api.signedIn('PUT /rooms/{id}/match', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    // A null `match_id` takes the match off the room. Only an id that was given but not found is
    // refused.
    const match = world.matches.find((entry) => entry.id === call.number('match_id')) ?? null
    if (!match && call.number('match_id') !== null) refuse(404, 'not_found', '没有这场比赛')
    if (match && match.event_id !== room.event_id)
      refuse(400, 'match_of_other_event', '这场比赛不属于本房的赛事')
    // A match can have only one room, so it is removed from any other.
    for (const other of world.rooms.values()) {
      // When the match is being taken off, `match` is null and the loop leaves the other rooms
      // alone.
      if (!match || other === room || other.match_id !== match.id) continue
      other.match_id = null
      pushes.state(other, { current_match: null })
    }
    room.match_id = match?.id ?? null
    pushes.state(room, { current_match: match && roomMatch(world, match, user) })
    return roomDetail(world, room, user)
  })

  api.signedIn('POST /rooms/{id}/invites', (call, user) => {
    // Any member may invite, not only the host.
    const { room } = seatedRoom(world, call.id(), user)
    const invite = { kind: 'invite', payload: { room_id: room.id, code: room.code } }
    const from = { sender_user_id: user.id, sender_nickname: user.nickname }
    const sent: unknown[] = []
    const failed: unknown[] = []
    // The thread is passed as a function so that it is opened inside the `try`. If opening it
    // fails for user 5 in [5, 6], 5 lands in `failed` and 6 still gets the invitation.
    const deliver = (target: 'user' | 'club', id: number, open: () => Thread) => {
      try {
        chat.post(open(), { ...invite, ...from })
        sent.push({ target, id })
        if (target === 'user') onInvited(room, id)
      } catch (error) {
        failed.push({ target, id, reason: error instanceof Error ? error.message : undefined })
      }
    }
    for (const id of call.numbers('user_ids')) deliver('user', id, () => chat.directThread(user, id))
    for (const id of call.numbers('club_ids')) deliver('club', id, () => chat.clubThread(user, id))
    return { sent, failed }
  })

  api.signedIn('POST /rooms/{id}/dice', (call, user) => {
    const { room } = seatedRoom(world, call.id(), user)
    // Math.random() stays below 1, so the floor gives 0 to 5 and the roll 1 to 6. For example,
    // 0.99 gives 5 + 1 = 6.
    const value = 1 + Math.floor(Math.random() * 6)
    return chat.post(chat.roomThread(room.id), {
      kind: 'dice',
      payload: { value },
      sender_user_id: user.id,
      sender_nickname: user.nickname,
    })
  })
}
