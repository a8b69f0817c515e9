/*
 * Builds the lobby over the shared keyword, game choice and rooms. A change of `keyword` makes
 * `filtered` keep the rooms whose title or code contains it, with upper and lower case told apart.
 */
import type { RoomStats } from '@vostrala/api/records/rooms'
import { computed, ref } from 'vue'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

/**
 * These figures are written by hand and not counted from the rooms.
 */
const stats: RoomStats = { total_players: 5, total_rooms: 2, games: { minecraft: { players: 5 } } }

export const lobbyView = ({ keyword, lobbyGame, games, rooms }: SoftwareDemo): DemoMembers<'LobbyView'> => ({
  keyword,
  game: lobbyGame,
  games: ref(games),
  sort: ref('points'),
  hideLocked: ref(false),
  hidePassword: ref(false),
  tagOptions: ref([]),
  filterTags: ref([]),
  // There is no filter by game, because both rooms play the only game.
  filtered: computed(() =>
    rooms.filter(({ title, code }) => title.includes(keyword.value) || code.includes(keyword.value)),
  ),
  page: ref(1),
  pageCount: ref(1),
  stats: ref(stats),
  openCreateRoom() {},
})
