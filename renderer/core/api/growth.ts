import type { Growth, LeaderboardPage, LeaderboardQuery } from '@vostrala/api/records/growth'
import { communityApi } from './families'
import { withLists } from './lists'

export const getMyGrowth = async (): Promise<Growth> =>
  withLists(await communityApi.myGrowth(), 'games', 'medals', 'medal_displays')

export const setMedalDisplay = async (
  game: string,
  normalMedalId: number | null,
  honorMedalIds: number[],
) => {
  const body = { normal_medal_id: normalMedalId, honor_medal_ids: honorMedalIds }
  return (await communityApi.setMedalDisplay(game, body)).items ?? []
}

export const listExpLedger = async (game?: string) =>
  (await communityApi.myExpLedger({ game, page_size: 50 })).items ?? []
export const listMedals = async (query: object = {}) => (await communityApi.listMedals(query)).items ?? []

/** `all` stands for every game, and for every club. */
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

export async function listAnnouncements(game?: string) {
  const { items, unread } = await communityApi.listAnnouncements({ game })
  return { items: items ?? [], unread: unread ?? 0 }
}
export async function readAnnouncement(id: number): Promise<void> {
  await communityApi.readAnnouncement(id)
}
