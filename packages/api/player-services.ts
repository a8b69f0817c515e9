/*
 * Builds the table of functions for a signed-in player's own affairs: referrals, identity
 * verification, club check-ins, orders, tickets, support and invoices. A call goes through
 * `endpoints`, which fills the path, puts the remaining argument into the query of a GET or the
 * body of another method, and gives the request to `send`. Several paths serve two methods, so the
 * helper chosen decides the effect: on `/clubs/{id}/checkin`, `get` reads the status and `post`
 * checks in. Steps that belong together, such as a preview and the redemption after it, are
 * separate calls that the caller must put in order.
 */
import { endpoints, type ApiAdapter } from './endpoints'
import type { AvatarPreset, RealnameRequest, RealnameVerification } from './records/account'
import type * as Clubs from './records/clubs'
import type * as Commerce from './records/commerce'
import type { Items, Page, Sent } from './records/page'
import type * as Rewards from './records/rewards'
import type { CurrentUser } from './records/session'
import type * as Support from './records/support'

/**
 * Used where the fields of a body aren't fixed here, as for invoices. The compiler accepts any
 * key, so the caller answers for the names and values.
 */
type Json = Record<string, unknown>
/**
 * Both fields are optional: `playerListOrders({ page: 2, page_size: 20 })` sends both, and
 * `playerListOrders()` sends no query. No default is filled in on this side.
 */
type Paging = { page?: number; page_size?: number }

/**
 * Ids from earlier replies need a check before they are used in a path. `playerRealnameStatus` may
 * return `id` 0, meaning that there is no verification yet, but 0 is a valid path segment here:
 * `playerRealnameRefresh(0)` would still send a request to `/me/realname/0/refresh`. Order numbers
 * are strings and are encoded, so a slash in one can't add a segment to the path.
 */
export function createPlayerApi(send: ApiAdapter) {
  // `patch` is left out because updates in this table use PUT.
  const { get, post, put, del } = endpoints(send)
  // With two ids, the club comes first: `playerClaimContentCheckinReward(7, 31)` posts to
  // `/clubs/7/checkin/rewards/31/claim`, and swapped numbers would still compile. No entry has the
  // `no-reply` trait, so an empty reply is an error even where the type is `unknown`, including
  // the deletion of an invoice title. In `playerReplyTicket(4, { body: 'Hi' })` the inner `body`
  // is a field of the request body, so the object can't be replaced by the bare text.
  // `playerRedeem` needs `club_id` even without a club, as an explicit `null`.
  return {
    playerReferralStatus: get<[], Rewards.ReferralStatus>('/me/referrals/status'),
    playerReferralPrompt: post<[], { show: boolean }>('/me/referrals/prompt'),
    playerReferralPreview: post<[body: { code: string }], Rewards.ReferralPreview>('/me/referrals/preview'),
    playerReferralBind: post<
      [body: { code: string; policy_version: string | number }],
      { referral: Rewards.ReferralBinding }
    >('/me/referrals/bind'),
    playerMyReferrals: get<[query?: Paging & { club_id?: number }], Sent<Page<Sent<Rewards.ReferralRecord>>>>(
      '/me/referrals',
    ),
    playerReferralCode: post<[id: number], Rewards.ReferralCode>('/clubs/{id}/referral-code'),
    playerUnreadLoginMembershipRewards: get<[], Sent<Rewards.LoginRewards>>('/me/login-membership-rewards'),
    playerAcknowledgeLoginMembershipRewards: post<[body: Rewards.LoginRewardsAck], unknown>(
      '/me/login-membership-rewards/ack',
    ),
    playerRealname: post<[body: RealnameRequest], RealnameVerification>('/me/realname', 'slow'),
    playerRealnameStatus: get<[], RealnameVerification>('/me/realname', 'slow'),
    playerRealnameRefresh: post<[id: number], RealnameVerification>('/me/realname/{id}/refresh', 'slow'),
    playerRealnameCancel: post<[id: number], RealnameVerification>('/me/realname/{id}/cancel'),
    playerClientLifecycle: post<[body: Json], unknown>('/me/client-lifecycle'),
    playerListAvatarPresets: get<[], Items<AvatarPreset>>('/me/avatar/presets'),
    playerSelectAvatarPreset: post<[body: { preset: string }], CurrentUser>('/me/avatar/preset'),
    playerGetClubPricing: get<[id: number], Clubs.ClubPricing>('/clubs/{id}/pricing'),
    playerRedeemPreview: post<[body: { code: string }], Sent<Commerce.RedeemPreview>>('/redeem/preview'),
    playerRedeem: post<[body: { code: string; club_id: number | null }], Commerce.RedeemResult>('/redeem'),
    playerListMyRedeems: get<[query?: Paging], unknown>('/redeem/records'),
    playerListMyGiftCodes: get<[query?: Paging], Sent<Page<Commerce.GiftCodeBatch>>>('/gift-codes'),
    playerGetMyGiftCodes: get<[id: number], Sent<Commerce.GiftCodeBatchDetail>>('/gift-codes/{id}'),
    playerListOrders: get<[query?: Paging], unknown>('/orders'),
    playerCreateOrder: post<[body: Commerce.OrderRequest], Commerce.OrderCreated>('/orders'),
    playerGetOrder: get<[orderNo: string], Commerce.Order>('/orders/{orderNo}'),
    playerCancelOrder: post<[orderNo: string], unknown>('/orders/{orderNo}/cancel'),
    playerSimulatePayment: post<[orderNo: string], unknown>('/orders/{orderNo}/simulate-payment'),
    playerListPaymentMethods: get<[], Items<Commerce.PaymentMethod>>('/payment-methods'),
    playerGetPricing: get<[], Commerce.PlatformPricing>('/pricing'),
    playerContentCheckinReward: get<[id: number, rewardID: number], { reward: Clubs.ContentReward }>(
      '/clubs/{id}/checkin/rewards/{rewardID}',
    ),
    playerClaimContentCheckinReward: post<[id: number, rewardID: number], Sent<Clubs.ContentRewardClaim>>(
      '/clubs/{id}/checkin/rewards/{rewardID}/claim',
    ),
    playerClubCheckinStatus: get<[id: number], Sent<Clubs.CheckinStatus>>('/clubs/{id}/checkin'),
    playerClubCheckin: post<[id: number], unknown>('/clubs/{id}/checkin'),
    playerClaimCheckinRewards: post<[id: number], unknown>('/clubs/{id}/checkin/claim'),
    playerPlayerCampaigns: get<[id: number, query?: Paging], Sent<Page<Clubs.CheckinCampaignEntry>>>(
      '/clubs/{id}/campaigns',
    ),
    playerListClubGatherings: get<[id: number], Items<Clubs.ClubGathering>>('/clubs/{id}/gatherings'),
    playerJoinClubGathering: post<[id: number, gatheringID: number], unknown>(
      '/clubs/{id}/gatherings/{gatheringID}/join',
    ),
    playerLeaveClubGathering: post<[id: number, gatheringID: number], unknown>(
      '/clubs/{id}/gatherings/{gatheringID}/leave',
    ),
    playerListTicketLedger: get<[query?: Paging], Sent<Page<Commerce.TicketLedgerEntry>>>('/tickets'),
    playerTicketBatches: get<[query?: Paging], Sent<Commerce.TicketBatchPage>>('/tickets/batches'),
    playerRedeemTickets: post<[body: Commerce.TicketRedemptionRequest], Commerce.TicketRedemption>(
      '/tickets/redeem',
    ),
    playerBridgeTicketStatus: get<[], Commerce.TicketStatus>('/me/ticket-status'),
    playerListMyTickets: get<[query?: Paging], Items<Support.SupportTicketSummary>>('/support/tickets'),
    playerCreateTicket: post<[body: Support.TicketCreateRequest], { id: number }>('/support/tickets'),
    playerGetMyTicket: get<[id: number], Sent<Support.SupportTicket>>('/support/tickets/{id}'),
    playerReplyTicket: post<[id: number, body: { body: string }], unknown>('/support/tickets/{id}/messages'),
    playerScoreTicket: post<[id: number, body: Support.TicketScoreRequest], { message: string }>(
      '/support/tickets/{id}/score',
    ),
    playerCloseMyTicket: post<[id: number], unknown>('/support/tickets/{id}/close'),
    playerListInvoiceTitles: get<[], unknown>('/invoice-titles'),
    playerCreateInvoiceTitle: post<[body: Json], unknown>('/invoice-titles'),
    playerDeleteInvoiceTitle: del<[id: number], unknown>('/invoice-titles/{id}'),
    playerUpdateInvoiceTitle: put<[id: number, body: Json], unknown>('/invoice-titles/{id}'),
    playerSetDefaultInvoiceTitle: post<[id: number], unknown>('/invoice-titles/{id}/default'),
    playerListInvoices: get<[query?: Paging], unknown>('/invoices'),
    playerIssueInvoice: post<[body: Json], unknown>('/invoices'),
    playerListInvoiceableOrders: get<[], unknown>('/invoices/invoiceable-orders'),
    playerReissueInvoice: post<[id: number, body: Json], unknown>('/invoices/{id}/reissue'),
  }
}
