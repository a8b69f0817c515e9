import type { CheckinCampaignEntry, CheckinStatus, ContentRewardClaim } from '@vostrala/api/records/clubs'
import type { Page } from '@vostrala/api/records/page'
import { readMessage } from './chat-replies'
import { playerApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'
import { CAMPAIGNS_PER_PAGE } from './page-sizes'

// The check-in itself is a chat message, so it has no operation here.

export const getCheckinStatus = async (clubId: number): Promise<CheckinStatus> =>
  withLists(await playerApi.playerClubCheckinStatus(clubId), 'days', 'monthly_rewards', 'rewards')

/** Credits the day tickets that were held back while the balance was full. */
export const claimCheckinRewards = defineMutation({
  send: async (clubId: number): Promise<void> => {
    await playerApi.playerClaimCheckinRewards(clubId)
  },
  invalidates: ['club-checkin', 'club-campaigns', 'ticket-batches', 'ticket-status', 'ticket-ledger'],
  effect: async (clubId) => happened((await getCheckinStatus(clubId)).pending_voucher_rewards === 0),
})

export const listCampaignPage = async (clubId: number, page: number): Promise<Page<CheckinCampaignEntry>> =>
  withLists(await playerApi.playerPlayerCampaigns(clubId, { page, page_size: CAMPAIGNS_PER_PAGE }), 'items')

/** Returns every campaign of the club once, even if the list shifts between the requests for two pages. */
export async function listClubCampaigns(clubId: number, signal?: AbortSignal) {
  const entries = new Map<number, CheckinCampaignEntry>()
  for (let page = 1; ; page += 1) {
    const query = { page, page_size: 100 }
    const reply = withLists(await playerApi.playerPlayerCampaigns(clubId, query, { signal }), 'items')
    for (const entry of reply.items) entries.set(entry.campaign.id, entry)
    if (!reply.items.length || page * reply.page_size >= reply.total) return [...entries.values()]
  }
}

export const getContentReward = (clubId: number, rewardId: number) =>
  playerApi.playerContentCheckinReward(clubId, rewardId)

export const claimContentReward = defineMutation({
  send: async (clubId: number, rewardId: number): Promise<ContentRewardClaim> => {
    const { reward, messages } = await playerApi.playerClaimContentCheckinReward(clubId, rewardId)
    return { reward, messages: (messages ?? []).map(readMessage) }
  },
  invalidates: ['club-checkin', 'club-campaigns'],
  // The messages aren't needed here, because they also arrive through the conversation.
  effect: async (clubId, rewardId) => {
    const { reward } = await getContentReward(clubId, rewardId)
    return reward.state === 'issued' ? { answer: { reward, messages: [] } } : null
  },
})
