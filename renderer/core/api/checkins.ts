import type { CheckinCampaignEntry } from '@vostrala/api/records/clubs'
import { accountEpoch } from '../data'
import { playerApi } from './families'
import { defineMutation } from './mutation'

// The check-in itself is a chat message, so it has no operation here.

export const getCheckinStatus = (clubId: number) => playerApi.playerClubCheckinStatus(clubId)

/** Credits the day tickets that were held back while the balance was full. */
export const claimCheckinRewards = defineMutation({
  send: (clubId: number) => playerApi.playerClaimCheckinRewards(clubId),
  invalidates: ['club-checkin', 'club-campaigns', 'ticket-batches', 'ticket-status', 'ticket-ledger'],
})

export const listCampaignPage = (clubId: number, page: number) =>
  playerApi.playerPlayerCampaigns(clubId, { page, page_size: 10 })

/** Every campaign of the club, once each, even when the list shifts between two pages. */
export async function listClubCampaigns(clubId: number, signal?: AbortSignal) {
  const epoch = accountEpoch.value
  function stopIfUnwanted() {
    signal?.throwIfAborted()
    if (epoch !== accountEpoch.value) throw new DOMException('账号已切换', 'AbortError')
  }

  const entries = new Map<number, CheckinCampaignEntry>()
  stopIfUnwanted()
  for (let page = 1; ; page += 1) {
    const reply = await playerApi.playerPlayerCampaigns(clubId, { page, page_size: 100 })
    stopIfUnwanted()
    for (const entry of reply.items ?? []) entries.set(entry.campaign.id, entry)
    if (!reply.items?.length || page * reply.page_size >= reply.total) return [...entries.values()]
  }
}

export const getContentReward = (clubId: number, rewardId: number) =>
  playerApi.playerContentCheckinReward(clubId, rewardId)

export const claimContentReward = defineMutation({
  send: (clubId: number, rewardId: number) => playerApi.playerClaimContentCheckinReward(clubId, rewardId),
  invalidates: ['club-checkin', 'club-campaigns'],
})
