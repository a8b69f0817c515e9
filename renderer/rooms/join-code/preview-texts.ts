import type { RoomSummary } from '@vostrala/api/records/rooms'
import { isClubStaff } from '../../core/data'

export function previewFacts(code: string, room: RoomSummary): string {
  const password = isClubStaff(room.club_id) ? ' · 设有密码' : ' · 需要密码'
  return `房间号 ${code} · ${room.club_id ? room.club_name : '野球场'}${room.has_password ? password : ''}`
}

/** Returns the reason why the user can't enter, or an empty text if none is known. */
export function previewStatus(room: RoomSummary): string {
  if (room.status === 'closed') return '房间已解散'
  if (!room.host_entered_at) return '房间准备中'
  if (room.locked) return '房主已锁门'
  return room.player_count >= room.max_players && !isClubStaff(room.club_id) ? '房间已满员' : ''
}
