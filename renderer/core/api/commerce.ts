import type { OrderRequest, TicketRedemptionRequest } from '@vostrala/api/records/commerce'
import { refreshMe } from '../session'
import { playerApi } from './families'
import { defineMutation } from './mutation'

export const previewRedeem = (code: string) => playerApi.playerRedeemPreview({ code })
export const redeemCode = defineMutation({
  send: ({ code, clubID = null }: { code: string; clubID?: number | null }) =>
    playerApi.playerRedeem({ code, club_id: clubID }),
  invalidates: ({ kind }) =>
    kind === 'membership'
      ? ['club-detail', 'club-pricing', 'redeem-records']
      : ['redeem-records', 'ticket-status', 'ticket-ledger', 'ticket-batches'],
  // Memberships are part of what the server says about the user.
  after: ({ kind }) => (kind === 'membership' ? refreshMe() : undefined),
})

export async function listMyGiftCodes(page = 1, pageSize = 20) {
  const reply = await playerApi.playerListMyGiftCodes({ page, page_size: pageSize })
  return { ...reply, items: reply.items ?? [] }
}
export const getGiftCode = (id: number) => playerApi.playerGetMyGiftCodes(id)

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
  after: () => refreshMe(),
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
  await playerApi.playerCancelOrder(orderNo)
}
/** Pays an order of the server's test mode. */
export async function simulatePayment(orderNo: string): Promise<void> {
  await playerApi.playerSimulatePayment(orderNo)
}
