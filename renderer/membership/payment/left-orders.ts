import type { Order } from '@vostrala/api/records/commerce'
import { api } from '../../core/api'
import { checkoutApi } from '../../core/api/families'
import { isRefusal, lookForEffect } from '../../core/api/outcome'
import { bridge } from '../../core/bridge'
import { expectMembership } from '../expected-membership'
import { changePurchases, isRecent, purchases, type LeftOrder } from '../purchases'

/*
 * An order can still be paid when the client no longer follows it: its cancellation got no answer, the page was
 * reloaded, or its dialog was closed. It stays on this list until the user has seen how it ended.
 */

const MOST_KEPT = 20

/** The recent orders of the signed-in account. */
export const leftOrders = (): LeftOrder[] =>
  purchases.value.orders.filter(({ placedAt }) => isRecent(placedAt))

export const keepOrder = (order: Omit<LeftOrder, 'placedAt'>): void =>
  changePurchases({ orders: [...leftOrders(), { ...order, placedAt: Date.now() }].slice(-MOST_KEPT) })

/** Called when the user has seen how the order ended, or when it can't be paid any more. */
export const forgetOrder = (orderNo: string): void =>
  changePurchases({ orders: leftOrders().filter((order) => order.orderNo !== orderNo) })

/**
 * Makes all views show what a paid order has bought. Called wherever the client first learns of the payment. Resolves
 * to whether `/me` has answered in time.
 */
export function showPaidOrder(orderNo: string): Promise<boolean> {
  const before = leftOrders().find((order) => order.orderNo === orderNo)?.before
  if (before) expectMembership(before)
  return api.showPurchase()
}

/** `underway`: somebody is paying it right now. */
export type Fate = 'paid' | 'underway' | 'open' | 'over' | 'unknown'

export function fateOf(reply: Order | null | undefined): Fate {
  const status = reply?.order?.status
  if (!status) return 'unknown'
  if (['paid', 'partially_refunded'].includes(status)) return 'paid'
  // `failed` isn't final: the payment service may still report the money.
  return ['closed', 'refunded'].includes(status) ? 'over' : 'open'
}

export const askFate = (orderNo: string): Promise<Fate> => api.getOrder(orderNo).then(fateOf, () => 'unknown')

/** Cancels an order if this is still possible. Otherwise returns what has happened to it. */
export async function cancelOrder(
  orderNo: string,
): Promise<{ fate: Fate; failure?: unknown; reply?: Order | null }> {
  try {
    await api.cancelOrder(orderNo)
    // The payment window may still be open, even if the page that opened it has been reloaded.
    bridge()
      .app.closePaymentWindow(orderNo)
      .catch(() => {})
    return { fate: 'over' }
  } catch (failure) {
    const reply = await lookForEffect(() => checkoutApi.playerGetOrder(orderNo))
    const fate = fateOf(reply)
    // The server refuses to cancel an open order only if its payment is under way or has already failed.
    const isUnderway = fate === 'open' && isRefusal(failure) && reply?.order.status !== 'failed'
    return { fate: isUnderway ? 'underway' : fate, failure, reply }
  }
}
