import type { OrderRequest, TicketRedemptionRequest } from '@vostrala/api/records/commerce'
import { inTime } from '../request'
import { refreshMe } from '../session'
import { CHECKOUT_LIMIT_MS, checkoutApi, playerApi } from './families'
import { defineMutation } from './mutation'

/** Whether `/me` came in time. Never fails: the purchase stands, and a late answer is still applied. */
export const refreshMeAfterPurchase = (): Promise<boolean> =>
  inTime(refreshMe(), CHECKOUT_LIMIT_MS).then(
    () => true,
    () => false,
  )

export const previewRedeem = (code: string) => checkoutApi.playerRedeemPreview({ code })
export const redeemCode = defineMutation({
  send: ({ code, clubID = null }: { code: string; clubID?: number | null }) =>
    checkoutApi.playerRedeem({ code, club_id: clubID }),
  invalidates: ({ kind }) =>
    kind === 'membership'
      ? ['club-detail', 'club-pricing', 'redeem-records']
      : ['redeem-records', 'ticket-status', 'ticket-ledger', 'ticket-batches'],
  // Memberships are part of what the server says about the user.
  after: ({ kind }) => (kind === 'membership' ? refreshMeAfterPurchase() : undefined),
})

export async function listMyGiftCodes(page = 1, pageSize = 20) {
  const reply = await playerApi.playerListMyGiftCodes({ page, page_size: pageSize })
  return { ...reply, items: reply.items ?? [] }
}
export const getGiftCode = (id: number) => playerApi.playerGetMyGiftCodes(id)

export const redeemTickets = defineMutation({
  send: (body: TicketRedemptionRequest) => checkoutApi.playerRedeemTickets(body),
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

export const getPricing = () => checkoutApi.playerGetPricing()
export const listPaymentMethods = async () => (await checkoutApi.playerListPaymentMethods()).items ?? []

export const createOrder = (order: Pick<OrderRequest, 'kind' | 'gateway'> & Partial<OrderRequest>) =>
  checkoutApi.playerCreateOrder({
    kind: order.kind,
    club_id: order.club_id ?? null,
    quantity: order.quantity ?? 1,
    gateway: order.gateway,
    account_code: order.account_code || undefined,
    channel: order.channel ?? 'native',
  })
export const getOrder = (orderNo: string) => checkoutApi.playerGetOrder(orderNo)
export async function cancelOrder(orderNo: string): Promise<void> {
  await checkoutApi.playerCancelOrder(orderNo)
}
/** Pays an order of the server's test mode. */
export async function simulatePayment(orderNo: string): Promise<void> {
  await checkoutApi.playerSimulatePayment(orderNo)
}
