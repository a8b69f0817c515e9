import type { LeaderboardRow } from '@vostrala/api/records/growth'
import { storeToRefs } from 'pinia'
import { computed, ref, watch } from 'vue'
import { api } from '../../core/api'
import { catalogGames } from '../../core/catalog'
import { clubEntry, clubName } from '../../core/directories'
import { useResource } from '../../core/resources'
import { useSession } from '../../core/session'
import { useWorkspace } from '../../core/workspace'
import { points } from '../../people'
import { useBoardExport } from './board-export'

const tones = ['', 'gold', 'silver', 'bronze']

const hours = (minutes: number): string =>
  minutes < 60 ? `${minutes} 分钟` : `${Math.floor(minutes / 60)} 小时`

export function useLeaderboardModel() {
  const { currentUser, myClubs } = useSession()
  const filters = storeToRefs(useWorkspace())
  const { leaderboardPeriod: period, leaderboardGame: game, leaderboardClub: clubId } = filters
  watch(
    myClubs,
    (clubs) => {
      // The board must not stay limited to a club that the user has left, because it is no longer in the selector.
      if (!clubs.some(({ club_id }) => club_id === clubId.value)) clubId.value = 'all'
      // A membership doesn't contain the club's name. The reply to this request adds the name to the directory.
      for (const { club_id } of clubs) if (!clubEntry(club_id)) api.getClubDetail(club_id).catch(() => {})
    },
    { immediate: true },
  )

  const query = useResource('leaderboard', () => [period.value, game.value, clubId.value])
  const board = query.data
  const around = computed(() => board.value?.around ?? [])
  const isMe = (row: Pick<LeaderboardRow, 'user_id'>) => row.user_id === currentUser.value?.id

  return {
    period,
    game,
    gameList: catalogGames,
    clubs: myClubs,
    clubId,
    clubName,
    // `isLoading` alone would be false during the pause before a failed first load is tried again.
    loading: computed(() => query.isLoading.value || query.loading.value),
    error: query.errorText,
    board,
    me: computed(() => board.value?.me ?? null),
    points,
    ahead: computed(() => around.value[around.value.findIndex(isMe) - 1] ?? null),
    around,
    isMe,
    viewing: ref(0),
    rankTone: (rank: number) => tones[rank] ?? '',
    medalGame: computed(() => (game.value === 'all' ? '' : game.value)),
    hours,
    ...useBoardExport({ period, game, clubId }),
  }
}
