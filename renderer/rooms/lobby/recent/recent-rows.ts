import type { RecentRoom } from '@vostrala/api/records/rooms'
import { isClubStaff } from '../../../core/data'
import { formatDate, formatTime } from '../../../core/format'
import { useSession } from '../../../core/session'
import { useActiveRoom } from '../../../seat'

type RecentJoinState = 'hidden' | 'return' | 'other' | 'locked' | 'full' | 'join'

interface RecentRoomGroup {
  day: string
  label: string
  rooms: RecentRoom[]
}

const isHost = (row: RecentRoom) => row.host_user_id === useSession().currentUser.value?.id
const activeRoomId = () => useActiveRoom().activeRoom.value?.id

export function rowNote(row: RecentRoom): string {
  if (row.kicked_at) return '你被移出房间'
  if (row.status !== 'closed') return `${row.player_count} / ${row.max_players} 人在房`
  return `${formatTime(row.closed_at)} ${row.closed_reason || '房间已解散'}`.trim()
}

export function joinState(row: RecentRoom): RecentJoinState {
  if (row.status === 'closed' || row.rejoin_banned) return 'hidden'
  if (activeRoomId()) return activeRoomId() === row.id ? 'return' : 'other'
  if (row.locked && !isHost(row)) return 'locked'
  return row.player_count >= row.max_players && !isClubStaff(row.club_id) ? 'full' : 'join'
}

export const canRemoteDismiss = (row: RecentRoom): boolean =>
  row.status !== 'closed' && isHost(row) && !!row.left_at && activeRoomId() !== row.id

/** Groups neighbouring rows by local day. The order of the server is kept. */
export function groupByDay(rows: readonly RecentRoom[], now: number): RecentRoomGroup[] {
  const today = new Date(now)
  // Subtracting 24 hours would be wrong on days when the clocks change.
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1)
  const prefixes = { [today.toDateString()]: '今天 · ', [yesterday.toDateString()]: '昨天 · ' }

  const groups: RecentRoomGroup[] = []
  for (const row of rows) {
    const day = new Date(row.joined_at).toDateString()
    const last = groups.at(-1)
    if (last?.day === day) last.rooms.push(row)
    else groups.push({ day, label: (prefixes[day] ?? '') + formatDate(row.joined_at), rooms: [row] })
  }
  return groups
}

export function pagerEntries(page: number, pageCount: number): (number | '…')[] {
  const span = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, step) => from + step)
  if (pageCount <= 7) return span(1, pageCount)
  const low = Math.max(2, page - 1)
  const high = Math.min(pageCount - 1, page + 1)
  const gap = (skips: boolean) => (skips ? ['…' as const] : [])
  return [1, ...gap(low > 2), ...span(low, high), ...gap(high < pageCount - 1), pageCount]
}
