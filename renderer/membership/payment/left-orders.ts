import type { Order } from '@vostrala/api/records/commerce'
import { api } from '../../core/api'
import { checkoutApi } from '../../core/api/families'
import { isRefusal, lookForEffect } from '../../core/api/outcome'
import { bridge } from '../../core/bridge'
import { expectMembership } from '../expected-membership'
import { changePurchases, isRecent, purchases, type LeftOrder } from '../purchases'

/*
 * An order can still be paid after the client has lost sight of it: its cancel got no answer, the page was loaded anew,
 * its dialog went. It stays on this list until the user has seen how it ended.
 */

const MOST_KEPT = 20

/** Those of the signed-in account. */
export const leftOrders = (): LeftOrder[] =>
  purchases.value.orders.filter(({ placedAt }) => isRecent(placedAt))

export const keepOrder = (order: Omit<LeftOrder, 'placedAt'>): void =>
  changePurchases({ orders: [...leftOrders(), { ...order, placedAt: Date.now() }].slice(-MOST_KEPT) })

/** The user has seen how it ended, or nobody can pay it any more. */
export const forgetOrder = (orderNo: string): void =>
  changePurchases({ orders: leftOrders().filter((order) => order.orderNo !== orderNo) })

/**
 * Shows everywhere what a paid order has bought, whichever place hears of the payment first. Settles with whether `/me`
 * came in time.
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
  // `failed` is no end: the gateway may still report the money.
  return ['closed', 'refunded'].includes(status) ? 'over' : 'open'
}

export const askFate = (orderNo: string): Promise<Fate> => api.getOrder(orderNo).then(fateOf, () => 'unknown')

/** Cancels an order if that is still possible, else says what has become of it. */
export async function cancelOrder(
  orderNo: string,
): Promise<{ fate: Fate; failure?: unknown; reply?: Order | null }> {
  try {
    await api.cancelOrder(orderNo)
    // It may have outlived the page that opened it.
    bridge()
      .app.closePaymentWindow(orderNo)
      .catch(() => {})
    return { fate: 'over' }
  } catch (failure) {
    const reply = await lookForEffect(() => checkoutApi.playerGetOrder(orderNo))
    const fate = fateOf(reply)
    // An order that can be paid can be cancelled, unless its money is on the way or it has failed already.
    const isUnderway = fate === 'open' && isRefusal(failure) && reply?.order.status !== 'failed'
    return { fate: isUnderway ? 'underway' : fate, failure, reply }
  }
}
