import { isId } from '@vostrala/api/id'
import type { RoomDetail } from '@vostrala/api/records/rooms'
import type { ServerFrame } from '@vostrala/ws-protocol'
import { accountKey, queryCache } from '../../core/data'

const isA = (type: string) => (value: unknown) => typeof value === type
const isLimit = (value: unknown) => value === null || typeof value === 'number'

/** What `push.room.state` may change, and what each value must be for that. */
const stateFields = {
  min_points: isLimit,
  max_points: isLimit,
  locked: isA('boolean'),
  voice_mute_all: isA('boolean'),
  voice_allow_unmute: isA('boolean'),
  force_relay: isA('boolean'),
  title: isA('string'),
  status: isA('string'),
  closed_reason: isA('string'),
  notice: isA('string'),
  stream_url: isA('string'),
  host_user_id: isA('number'),
  tags: Array.isArray,
  stream_links: Array.isArray,
  mode: (value: unknown) => value === 'p2p' || value === 'cloud',
  cloud_host: () => true,
  current_match: () => true,
}

function changesOf(push: ServerFrame): object | null {
  const { type, members, player_count } = push
  if (type === 'push.room.members' && Array.isArray(members))
    return { members, player_count: typeof player_count === 'number' ? player_count : members.length }
  if (type !== 'push.room.state') return null
  const carried = Object.entries(stateFields).filter(([name, fits]) => name in push && fits(push[name]))
  return Object.fromEntries(carried.map(([name]) => [name, push[name] ?? null]))
}

/** Whether the room's detail was cached. */
export function patchRoomDetail(roomId: number, changes: Partial<RoomDetail> | null): boolean {
  const key = accountKey('room-detail', [roomId])
  const detail = queryCache().getQueryData<RoomDetail>(key)
  if (detail && changes) queryCache().setQueryData(key, { ...detail, ...changes })
  return !!detail
}

/** Brings a room's push to every view that shows the room, without a reload. */
export function applyRoomPush(push: ServerFrame): void {
  const roomId = Number(push.room_id)
  if (!isId(roomId) || patchRoomDetail(roomId, changesOf(push))) return
  // A first fetch that is still on its way is older than this push.
  queryCache()
    .invalidateQueries({ key: accountKey('room-detail', [roomId]) }, 'all')
    .catch(() => {})
}
