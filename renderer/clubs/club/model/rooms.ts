/*
 * Loads the rooms of the current club while the page is shown, and adds a refresh button with its
 * own running state.
 */
import { reactive } from 'vue'
import { useResource } from '../../../core/resources'
import type { ClubPage } from './club-page'
import { useListRefresh } from './list-refresh'
import type { ClubsMembers } from './members'

export function useClubRooms(page: ClubPage) {
  // The key is a function that reads `clubId`, so it follows the page from club to club.
  const rooms = useResource('club-rooms', () => [page.clubId.value], { enabled: page.shown })
  const { refreshing, refresh } = useListRefresh(page, 'club-rooms', rooms)
  return {
    roomsQuery: reactive(rooms),
    roomsLoading: rooms.loading,
    clubRooms: rooms.data,
    refreshingRooms: refreshing,
    refreshRooms: refresh,
  } satisfies ClubsMembers
}
