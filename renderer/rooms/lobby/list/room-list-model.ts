/*
 * Holds the state behind a list of rooms and the helpers that its cards show. Opened member pages,
 * loaded members, loading flags and errors are all keyed by room id, so they outlast a changed
 * list. Opening a page loads its members, and a poll loads them again for opened rooms that are
 * still listed. The same poll moves the clock from which ages are computed.
 */
import type { RoomMember, RoomSummary } from '@vostrala/api/records/rooms'
import { reactive, ref, type Reactive } from 'vue'
import { api } from '../../../core/api'
import { bridge } from '../../../core/bridge'
import { gameCover, gameLogo, gameName } from '../../../core/catalog'
import { isClubStaff } from '../../../core/data'
import { formatMonthDayTime } from '../../../core/format'
import { displayName, points } from '../../../people'
import { useActiveRoom } from '../../../seat'
import { failureText, pollWhileVisible } from '../../../ui'
import { useRoomRealname } from '../../room-realname'
import { roomCoverStyle } from './cover-style'

/** The model as the list hands it to its rooms. */
export type RoomListModel = Reactive<ReturnType<typeof useRoomListModel>>

const REFRESH_MS = 30_000

/**
 * Without medals `honours` is empty, so the `&&` adds nothing, not even the separator.
 */
function memberTitle({ user_id, nickname, game_exp, honor_medals }: RoomMember): string {
  const honours = honor_medals.map(({ name }) => name).join('、')
  return `${displayName(user_id, nickname)} · ${points(game_exp)} 积分${honours && ` · ${honours}`}`
}

/**
 * Club staff get past a full room, but not past a locked one.
 */
const joinable = (room: RoomSummary): boolean =>
  !room.locked && (room.player_count < room.max_players || isClubStaff(room.club_id))

function openStream({ stream_url }: RoomSummary): void {
  if (stream_url) void bridge().app.openExternal(stream_url)
}

export function useRoomListModel(rooms: () => readonly RoomSummary[]) {
  const expanded = reactive<Record<number, boolean>>({})
  const members = reactive<Record<number, RoomMember[]>>({})
  const memberLoading = reactive<Record<number, boolean>>({})
  const memberError = reactive<Record<number, string>>({})
  const now = ref(Date.now())
  const { needsRoomRealname, requireRoomRealname } = useRoomRealname()

  async function loadMembers({ id }: RoomSummary): Promise<void> {
    // A room closed and reopened during its first load sends no second request.
    if (memberLoading[id]) return
    memberLoading[id] = true
    memberError[id] = ''
    try {
      const room = await api.getRoom(id)
      // Most experience first. Members already shown stay until this assignment, also if the
      // request fails.
      members[id] = room.members.toSorted((one, other) => other.game_exp - one.game_exp)
    } catch (error) {
      memberError[id] = failureText(error, '成员加载失败')
    } finally {
      memberLoading[id] = false
    }
  }

  function toggleMembers(room: RoomSummary): void {
    expanded[room.id] = !expanded[room.id]
    if (expanded[room.id]) void loadMembers(room)
  }

  pollWhileVisible(() => {
    now.value = Date.now()
    // A room that has left the list stays marked as expanded, but costs no more requests.
    for (const room of rooms()) if (expanded[room.id]) void loadMembers(room)
  }, REFRESH_MS)

  function createdAgo(time: string): string {
    // `now` may be up to one poll old, so a newer room gets negative minutes and falls through to
    // the last text.
    const minutes = Math.floor((now.value - Date.parse(time)) / 60_000)
    if (minutes >= 1440) return `${Math.floor(minutes / 1440)} 天前`
    if (minutes >= 60) return `${Math.floor(minutes / 60)} 小时前`
    return minutes >= 1 ? `${minutes} 分钟前` : '刚刚'
  }

  return {
    expanded,
    members,
    memberLoading,
    memberError,
    viewingPlayer: ref(0),
    activeRoom: useActiveRoom().activeRoom,
    needsRoomRealname,
    roomVisual: ({ game }: RoomSummary) => roomCoverStyle(game, gameCover(game)),
    toggleMembers,
    gameName,
    gameLogo,
    loadMembers,
    memberTitle,
    points,
    openStream,
    createdAgo,
    dateTime: formatMonthDayTime,
    joinable,
    requireRoomRealname,
  }
}
