import type {
  GiftCodeBatch,
  GiftCodeBatchDetail,
  OrderRequest,
  RedeemPreview,
  TicketBatchPage,
  TicketLedgerEntry,
  TicketRedemptionRequest,
} from '@vostrala/api/records/commerce'
import type { Page } from '@vostrala/api/records/page'
import { inTime } from '../request'
import { refreshMe } from '../session'
import { CHECKOUT_LIMIT_MS, checkoutApi, playerApi } from './families'
import { withLists } from './lists'
import { defineMutation, invalidateResources } from './mutation'
import { TICKETS_PER_PAGE } from './page-sizes'

const membershipResources = ['club-detail', 'club-pricing'] as const
const ticketResources = ['ticket-status', 'ticket-ledger', 'ticket-batches'] as const

/** Returns whether `/me` came in time. Never rejects: the purchase is valid, and a late answer is still applied. */
export const refreshMeAfterPurchase = (): Promise<boolean> =>
  inTime(refreshMe(), CHECKOUT_LIMIT_MS).then(
    () => true,
    () => false,
  )

/** Reloads everything that a payment may have changed. Returns whether `/me` came in time. */
export function showPurchase(): Promise<boolean> {
  void invalidateResources([...ticketResources, ...membershipResources, 'gift-codes'])
  return refreshMeAfterPurchase()
}

export const previewRedeem = async (code: string): Promise<RedeemPreview> =>
  withLists(await playerApi.playerRedeemPreview({ code }), 'clubs')

export const redeemCode = defineMutation({
  send: ({ code, clubID = null }: { code: string; clubID?: number | null }) =>
    playerApi.playerRedeem({ code, club_id: clubID }),
  invalidates: (result) => [
    'redeem-records',
    ...(result?.kind === 'ticket' ? [] : membershipResources),
    ...(result?.kind === 'membership' ? [] : ticketResources),
  ],
  // The user's memberships come with `/me`, so that is loaded again.
  after: ({ kind }) => (kind === 'membership' ? refreshMeAfterPurchase() : undefined),
})

export const listMyGiftCodes = async (page = 1, pageSize = 20): Promise<Page<GiftCodeBatch>> =>
  withLists(await playerApi.playerListMyGiftCodes({ page, page_size: pageSize }), 'items')
export const getGiftCode = async (id: number): Promise<GiftCodeBatchDetail> =>
  withLists(await playerApi.playerGetMyGiftCodes(id), 'codes')

export const playerTicketBatches = async (page: number): Promise<TicketBatchPage> =>
  withLists(await playerApi.playerTicketBatches({ page, page_size: TICKETS_PER_PAGE }), 'items')
export const playerListTicketLedger = async (page: number): Promise<Page<TicketLedgerEntry>> =>
  withLists(await playerApi.playerListTicketLedger({ page, page_size: TICKETS_PER_PAGE }), 'items')
export const playerBridgeTicketStatus = (signal?: AbortSignal) =>
  playerApi.playerBridgeTicketStatus({ signal })

export const redeemTickets = defineMutation({
  send: (body: TicketRedemptionRequest) => playerApi.playerRedeemTickets(body),
  invalidates: [
    'account',
    'pricing',
    'ticket-status',
    'ticket-ledger',
    'ticket-batches',
    'club-detail',
    'club-pricing',
  ],
  after: () => refreshMeAfterPurchase(),
})

export const getPricing = () => playerApi.playerGetPricing()
export const listPaymentMethods = async () => (await playerApi.playerListPaymentMethods()).items ?? []

export const createOrder = (order: Pick<OrderRequest, 'kind' | 'gateway'> & Partial<OrderRequest>) =>
  playerApi.playerCreateOrder({
    kind: order.kind,
    club_id: order.club_id ?? null,
    quantity: order.quantity ?? 1,
    gateway: order.gateway,
    account_code: order.account_code || undefined,
    channel: order.channel ?? 'native',
  })
export const getOrder = (orderNo: string) => playerApi.playerGetOrder(orderNo)
export async function cancelOrder(orderNo: string): Promise<void> {
  await checkoutApi.playerCancelOrder(orderNo)
}
/** Pays an order of the server's test mode. */
export async function simulatePayment(orderNo: string): Promise<void> {
  await checkoutApi.playerSimulatePayment(orderNo)
}
