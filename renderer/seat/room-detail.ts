import { isId } from '@vostrala/api/id'
import type { RoomDetail } from '@vostrala/api/records/rooms'
import type { Push } from '@vostrala/ws-protocol'
import { changeResource } from '../core/resources'

type Check = (value: unknown) => boolean
type StatePush = Push<'push.room.state'>

const isA =
  (type: string): Check =>
  (value) =>
    typeof value === type
const isLimit: Check = (value) => value === null || typeof value === 'number'

/** Checks the value of a field before it is taken from a `push.room.state`. Null: the push doesn't carry this field. */
const stateFields: { [Field in keyof Required<RoomDetail>]: Field extends keyof StatePush ? Check : null } = {
  title: isA('string'),
  status: isA('string'),
  closed_reason: isA('string'),
  host_user_id: isA('number'),
  locked: isA('boolean'),
  notice: isA('string'),
  tags: Array.isArray,
  min_points: isLimit,
  max_points: isLimit,
  mode: (value) => value === 'p2p' || value === 'cloud',
  cloud_host: () => true,
  force_relay: isA('boolean'),
  voice_mute_all: isA('boolean'),
  voice_allow_unmute: isA('boolean'),
  current_match: () => true,
  stream_url: isA('string'),
  stream_links: Array.isArray,

  id: null,
  code: null,
  game: null,
  club_id: null,
  club_name: null,
  club_invite_template: null,
  event_id: null,
  event_title: null,
  host_nickname: null,
  host_entered_at: null,
  created_at: null,
  max_players: null,
  has_password: null,
  points_join_error: null,
  // These two come with `push.room.members`.
  members: null,
  player_count: null,
}

type RoomPush = Push<'push.room.members' | 'push.room.state' | 'push.net.revoked'>

function changesOf(push: RoomPush): Partial<RoomDetail> {
  if (push.type === 'push.room.members' && Array.isArray(push.members)) {
    const { members, player_count } = push
    return { members, player_count: typeof player_count === 'number' ? player_count : members.length }
  }
  if (push.type !== 'push.room.state') return {}
  const changes: Record<string, unknown> = {}
  for (const [name, fits] of Object.entries(stateFields)) {
    const value = push[name as keyof StatePush]
    if (name in push && fits?.(value)) changes[name] = value ?? null
  }
  return changes
}

/** Changes fields of a room for every view that shows it. */
export const patchRoomDetail = (roomId: number, changes: Partial<RoomDetail>): void =>
  changeResource('room-detail', [roomId], (room) => ({ ...room, ...changes }))

/** Applies a push to the cached room, so that every view shows the change without a new request. */
export function applyRoomPush(push: RoomPush): void {
  const roomId = Number(push.room_id)
  if (isId(roomId)) patchRoomDetail(roomId, changesOf(push))
}
