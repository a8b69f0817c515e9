import type { LeaderboardQuery } from '@vostrala/api/records/growth'
import { communityApi } from './families'

export const getMyGrowth = () => communityApi.myGrowth()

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
export const getLeaderboard = (query: LeaderboardQuery = {}, signal?: AbortSignal) =>
  communityApi.leaderboard(query, { signal })

export async function listAnnouncements(game?: string) {
  const { items, unread } = await communityApi.listAnnouncements({ game })
  return { items: items ?? [], unread: unread ?? 0 }
}
export async function readAnnouncement(id: number): Promise<void> {
  await communityApi.readAnnouncement(id)
}
