import type { LeaderboardPage, LeaderboardQuery, LeaderboardRow } from '@vostrala/api/records/growth'
import { storeToRefs } from 'pinia'
import { computed, ref } from 'vue'
import { api } from '../../core/api'
import { catalogGames } from '../../core/catalog'
import { useResource } from '../../core/data'
import { clubName } from '../../core/directories'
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

  const query = useResource(
    'leaderboard',
    () => [period.value, game.value, clubId.value],
    ({ signal, params: [shownPeriod, shownGame, shownClub] }) =>
      api.getLeaderboard(
        {
          period: shownPeriod as LeaderboardQuery['period'],
          game: shownGame === 'all' ? undefined : shownGame,
          club_id: shownClub === 'all' ? null : shownClub,
        },
        signal,
      ),
    (): LeaderboardPage | null => null,
  )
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
    loading: query.isLoading,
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
