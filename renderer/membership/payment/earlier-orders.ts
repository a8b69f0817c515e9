import { reactive, shallowRef } from 'vue'
import { CHECKOUT_LIMIT_MS } from '../../core/api/families'
import { useLatest } from '../../core/data'
import { inTime } from '../../core/request'
import { askFate, cancelOrder, forgetOrder, leftOrders, showPaidOrder, type Fate } from './left-orders'
import { pricedClubId, type PaymentProps } from './payment-props'

/** The orders that were left for the same goods: who wants these again hears of money that was paid for them. */
export function useEarlierOrders(props: PaymentProps) {
  const dialog = useLatest().begin()
  /** What the user should know before paying. */
  const news = shallowRef<{ orderNo: string; fate: 'paid' | 'underway' } | null>(null)

  function follow(orderNo: string, fate: Fate) {
    if (dialog.aborted) return
    if (fate === 'paid' || fate === 'underway') news.value = { orderNo, fate }
    else if (fate === 'over' && news.value?.orderNo === orderNo) news.value = null
    if (fate === 'paid') void showPaidOrder(orderNo)
    if (fate === 'paid' || fate === 'over') forgetOrder(orderNo)
  }

  async function followAll(find: (orderNo: string) => Promise<Fate>) {
    const same = leftOrders().filter(
      ({ kind, clubId }) => kind === props.kind && (props.inline?.anyClub || clubId === pricedClubId(props)),
    )
    await Promise.all(same.map(async ({ orderNo }) => follow(orderNo, await find(orderNo))))
  }

  /**
   * Leaves the user no second order to pay by mistake. Settles with whether another may be placed: who has read the news
   * and goes on wants one more.
   */
  async function makeWay(): Promise<boolean> {
    const hasRead = news.value !== null
    news.value = null
    if (hasRead) return true
    const cancels = followAll(async (orderNo) => (await cancelOrder(orderNo)).fate)
    await inTime(cancels, CHECKOUT_LIMIT_MS).catch(() => {})
    return news.value === null
  }

  return reactive({ news, look: () => followAll(askFate), makeWay })
}
