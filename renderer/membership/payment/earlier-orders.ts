import { reactive, shallowRef } from 'vue'
import { CHECKOUT_LIMIT_MS } from '../../core/api/families'
import { useLatest } from '../../core/data'
import { inTime } from '../../core/request'
import { askFate, cancelOrder, forgetOrder, leftOrders, showPaidOrder, type Fate } from './left-orders'
import { pricedClubId, type PaymentProps } from './payment-props'

/** Watches earlier orders for the same goods. If one was paid after all, the user is told before they pay again. */
export function useEarlierOrders(props: PaymentProps) {
  const quotes = useLatest()
  /** Aborted when an order is placed. From then on `PaidOrderNotice` tells of earlier payments, not this dialog. */
  let quote = quotes.begin()
  let looking = false
  /** An earlier order that is paid or being paid. The user should know this before they pay again. */
  const news = shallowRef<{ orderNo: string; fate: 'paid' | 'underway' } | null>(null)

  function follow(orderNo: string, fate: Fate) {
    // Only one payment is shown. Any other stays on the list, and `PaidOrderNotice` tells of it.
    if (news.value?.fate === 'paid') return
    if (fate === 'paid' || fate === 'underway') news.value = { orderNo, fate }
    else if (fate === 'over' && news.value?.orderNo === orderNo) news.value = null
    if (fate === 'paid') void showPaidOrder(orderNo)
    if (fate === 'paid' || fate === 'over') forgetOrder(orderNo)
  }

  async function followAll(find: (orderNo: string) => Promise<Fate>) {
    const same = leftOrders().filter(
      ({ kind, clubId }) => kind === props.kind && (props.inline?.anyClub || clubId === pricedClubId(props)),
    )
    const asked = quote
    await Promise.all(
      same.map(async ({ orderNo }) => {
        const fate = await find(orderNo)
        if (!asked.aborted) follow(orderNo, fate)
      }),
    )
  }

  async function look() {
    // If the server is silent, the requests would pile up, and the page's other requests would wait behind them.
    if (looking) return
    looking = true
    await followAll(askFate)
    looking = false
  }

  /**
   * Cancels earlier orders, so that the user can't pay two by mistake. Resolves to false if an earlier order is paid or
   * being paid: the user must read this first. If they order again after that, it resolves to true.
   */
  async function makeWay(): Promise<boolean> {
    const hasRead = news.value !== null
    news.value = null
    if (!hasRead) {
      const cancels = followAll(async (orderNo) => (await cancelOrder(orderNo)).fate)
      await inTime(cancels, CHECKOUT_LIMIT_MS).catch(() => {})
    }
    if (news.value) return false
    quote = quotes.begin()
    return true
  }

  return reactive({ news, look, makeWay })
}
