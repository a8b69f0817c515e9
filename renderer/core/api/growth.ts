import type { Growth, LeaderboardPage, LeaderboardQuery } from '@vostrala/api/records/growth'
import { communityApi } from './families'
import { withLists } from './lists'
import { defineMutation, repeatable } from './mutation'

export const getMyGrowth = async (): Promise<Growth> =>
  withLists(await communityApi.myGrowth(), 'games', 'medals', 'medal_displays')

/** Sets which titles of a game the user wears. All others are taken off. */
export const setMedalDisplay = defineMutation({
  send: repeatable((game: string, normalMedalId: number | null, honorMedalIds: number[]) =>
    communityApi.setMedalDisplay(game, { normal_medal_id: normalMedalId, honor_medal_ids: honorMedalIds }),
  ),
  invalidates: ['growth', 'medals', 'player-card'],
})

export const listExpLedger = async (game?: string) =>
  (await communityApi.myExpLedger({ game, page_size: 50 })).items ?? []
export const listMedals = async (query: object = {}) => (await communityApi.listMedals(query)).items ?? []

/** `game` and `clubId` may be 'all'. */
export async function getLeaderboard(
  period: LeaderboardQuery['period'],
  game: string,
  clubId: number | 'all',
  signal?: AbortSignal,
): Promise<LeaderboardPage> {
  const query = {
    period,
    game: game === 'all' ? undefined : game,
    club_id: clubId === 'all' ? null : clubId,
  }
  return withLists(await communityApi.leaderboard(query, { signal }), 'items', 'around')
}

export const listAnnouncements = async (game?: string) =>
  (await communityApi.listAnnouncements({ game })).items ?? []
export const readAnnouncement = repeatable((id: number) => communityApi.readAnnouncement(id))
