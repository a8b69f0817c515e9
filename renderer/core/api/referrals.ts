import type { Page } from '@vostrala/api/records/page'
import type {
  LoginRewards,
  LoginRewardsAck,
  ReferralRecord,
  TicketGrant,
} from '@vostrala/api/records/rewards'
import { refreshMeAfterPurchase } from './commerce'
import { playerApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'
import { REFERRALS_PER_PAGE } from './page-sizes'

/** `clockOffset` is how far the server's clock is ahead, in ms: a wrong clock here must not move a deadline. */
export async function getReferralStatus() {
  const status = await playerApi.playerReferralStatus()
  return { ...status, clockOffset: Date.parse(status.server_now) - Date.now() }
}

export const { playerReferralPreview, playerReferralCode } = playerApi

/** Returns whether to ask a new user for a friend's code. From then on, the server counts the user as asked. */
export const playerReferralPrompt = defineMutation({
  send: () => playerApi.playerReferralPrompt(),
  invalidates: ['referral-status'],
  effect: async () => ((await getReferralStatus()).prompted_at ? { answer: { show: true } } : null),
})

/** Binds the account to a friend's code, for good. */
export const playerReferralBind = defineMutation({
  send: (body: { code: string; policy_version: string | number }) => playerApi.playerReferralBind(body),
  invalidates: ['referral-status', 'club-detail', 'clubs'],
  effect: async () => {
    const { referral } = await getReferralStatus()
    return referral && { answer: { referral } }
  },
  // The friend's code gives the user a membership, so `/me` is loaded again.
  after: () => refreshMeAfterPurchase(),
})

export async function playerMyReferrals(clubId: number, page: number): Promise<Page<ReferralRecord>> {
  const query = { club_id: clubId, page, page_size: REFERRALS_PER_PAGE }
  const reply = await playerApi.playerMyReferrals(query)
  return { ...reply, items: (reply.items ?? []).map((record) => withLists(record, 'rewards')) }
}

/** Gifts from the server that the user hasn't seen yet. */
export const playerUnreadLoginMembershipRewards = async (): Promise<LoginRewards> =>
  withLists(await playerApi.playerUnreadLoginMembershipRewards(), 'items', 'tickets', 'checkins')

export const playerAcknowledgeLoginMembershipRewards = defineMutation({
  send: async (seen: LoginRewardsAck): Promise<void> => {
    await playerApi.playerAcknowledgeLoginMembershipRewards(seen)
  },
  invalidates: [],
  effect: async (seen) => {
    const { items, tickets, checkins } = await playerUnreadLoginMembershipRewards()
    if ('ids' in seen) return happened(!items.some(({ id }) => seen.ids.includes(id)))
    if ('checkin_ids' in seen) return happened(!checkins.some(({ id }) => seen.checkin_ids.includes(id)))
    const isSeen = ({ kind, claim_day }: TicketGrant) =>
      seen.tickets.some((ticket) => ticket.kind === kind && ticket.claim_day === claim_day)
    return happened(!tickets.some(isSeen))
  },
})
