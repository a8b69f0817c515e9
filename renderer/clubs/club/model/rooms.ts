import type { RoomSummary } from '@vostrala/api/records/rooms'
import { reactive } from 'vue'
import { api } from '../../../core/api'
import { useResource } from '../../../core/data'
import type { ClubPage } from './club-page'
import { useListRefresh } from './list-refresh'
import type { ClubsMembers } from './members'

export function useClubRooms(page: ClubPage) {
  const rooms = useResource(
    'club-rooms',
    () => [page.clubId.value],
    async ({ params: [club_id] }) => (await api.listRooms({ club_id })).items ?? [],
    (): RoomSummary[] => [],
    page.shown,
  )
  const { refreshing, refresh } = useListRefresh(page, 'club-rooms', rooms.loading)
  return {
    roomsQuery: reactive(rooms),
    roomsLoading: rooms.loading,
    clubRooms: rooms.data,
    refreshingRooms: refreshing,
    refreshRooms: refresh,
  } satisfies ClubsMembers
}
