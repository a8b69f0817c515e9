import type { Order, OrderCreated } from '@vostrala/api/records/commerce'
import { reactive, ref } from 'vue'
import { api } from '../../core/api'
import { findEffect, lookForEffect } from '../../core/api/outcome'
import { accountState, readAccountPref, useAccount, useLatest, writeAccountPref } from '../../core/data'
import { expectMembership } from '../arriving-membership'
import type { MembershipSnapshot } from '../membership-snapshot'
import { isRefusal } from '../refusal'
import { pricedClubId, type PaymentProps } from './payment-props'

/*
 * An order can still be paid after the client has lost sight of it: its creation or its cancel got no answer, the page
 * was loaded anew, its dialog went. It stays on a list until the user has seen how it ended. So whoever wants the same
 * goods again hears of a payment that has arrived meanwhile, and never has two orders to pay.
 */

interface LeftOrder {
  orderNo: string
  goods: string
  placedAt: number
  /** The membership that it extends, as it was then. */
  before?: MembershipSnapshot
}

const KEY = 'left-orders'
const MOST_KEPT = 20

const goodsOf = (props: PaymentProps) => `${props.kind} ${pricedClubId(props) ?? ''}`.trim()
const userId = () => useAccount().currentUser?.id

export function leftOrders(): LeftOrder[] {
  try {
    const kept: unknown = JSON.parse(readAccountPref(userId(), KEY) ?? '[]')
    return Array.isArray(kept) ? kept : []
  } catch {
    return []
  }
}

const keep = (orders: LeftOrder[]) =>
  writeAccountPref(userId(), KEY, JSON.stringify(orders.slice(-MOST_KEPT)))

/** The user has seen how the order ended, or nobody can pay it any more. */
export const forgetOrder = (orderNo: string): void =>
  keep(leftOrders().filter((order) => order.orderNo !== orderNo))

/**
 * Shows everywhere what a paid order has bought, whichever place hears of the payment first. Settles with whether `/me`
 * came in time.
 */
export function showPaidOrder(orderNo: string): Promise<boolean> {
  const before = leftOrders().find((order) => order.orderNo === orderNo)?.before
  if (before) expectMembership(before)
  return api.showPurchase()
}

/** What the server says of the order, if it can be asked. */
export const askFate = async (orderNo: string) => fateOf(await lookForEffect(() => api.getOrder(orderNo)))

/** `open` as well where nobody knows, and after `failed`: the gateway may still report the money. */
export function fateOf(reply: Order | null | undefined): 'paid' | 'over' | 'open' {
  const status = reply?.order?.status ?? ''
  if (['paid', 'partially_refunded'].includes(status)) return 'paid'
  return ['closed', 'refunded'].includes(status) ? 'over' : 'open'
}

/** The orders that the server knew before one whose creation got no answer, until that one is found among them. */
const unanswered = accountState<(Omit<LeftOrder, 'orderNo'> & { known: string[] }) | null>(() => null)

async function findUnanswered(): Promise<true | null> {
  const lost = unanswered.value
  const numbers = await api.listOrderNumbers()
  if (!lost || unanswered.value !== lost) return true
  const { known, ...order } = lost
  const found = numbers.filter((orderNo) => !known.includes(orderNo))
  if (!found.length) return null
  keep([...leftOrders(), ...found.map((orderNo) => ({ orderNo, ...order }))])
  unanswered.value = null
  return true
}

/** The orders that were left for the same goods. */
export function useLeftOrders(props: PaymentProps) {
  const owner = useLatest().begin()
  /** One of them that has been paid, of which the user hears here first. */
  const paidOrderNo = ref('')
  let running: Promise<void> = Promise.resolve()

  async function follow({ orderNo }: LeftOrder, cancel: boolean) {
    const cancelled = cancel && (await lookForEffect(() => api.cancelOrder(orderNo).then(() => true)))
    const fate = cancelled ? 'over' : await askFate(orderNo)
    if (owner.aborted || fate === 'open') return
    if (fate === 'paid') {
      paidOrderNo.value = orderNo
      void showPaidOrder(orderNo)
    }
    forgetOrder(orderNo)
  }

  async function look(cancel: boolean) {
    if (unanswered.value) await findEffect(findUnanswered)
    if (owner.aborted) return
    const goods = goodsOf(props)
    await Promise.all(
      leftOrders()
        .filter((order) => order.goods === goods)
        .map((order) => follow(order, cancel)),
    )
  }

  /** Settles when it is known what became of them, as far as the server says. */
  const check = ({ cancel }: { cancel: boolean }) => (running = running.then(() => look(cancel)))

  /** Keeps the order that `create` makes on the list, even if only the server knows its number. */
  async function track(
    create: () => Promise<OrderCreated>,
    before?: MembershipSnapshot,
  ): Promise<OrderCreated> {
    const order = { goods: goodsOf(props), placedAt: Date.now(), before }
    const known = await lookForEffect(api.listOrderNumbers)
    try {
      const created = await create()
      // From here on the list has this one too, which must not be taken for the lost one.
      unanswered.value = null
      keep([...leftOrders(), { orderNo: created.order.order_no, ...order }])
      return created
    } catch (failure) {
      if (known && !owner.aborted && !isRefusal(failure)) {
        unanswered.value = { ...order, known }
        void check({ cancel: true })
      }
      throw failure
    }
  }

  return reactive({ paidOrderNo, check, track })
}
