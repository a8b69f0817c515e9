import { computed, ref } from 'vue'
import { accountSignal } from '../../core/data'
import { pollWhileVisible } from '../../ui'
import { paymentRunning } from '../payment-running'
import type { LeftOrder } from '../purchases'
import { onWindowFocus } from '../window-focus'
import { askFate, forgetOrder, leftOrders, showPaidOrder } from './left-orders'

const LOOK_MS = 10_000
/** After this nobody is likely to be paying any more: the order is asked for only when the user comes back. */
const LIKELY_MS = 15 * 60_000

/** Finds, one at a time, the orders that were paid after the client had lost sight of them. */
export function usePaidOrders(isShown: (orderNo: string) => boolean) {
  const paidOrderNo = ref('')
  /** Until the user has read of it, here or elsewhere. */
  const paidOrder = computed(() => leftOrders().find(({ orderNo }) => orderNo === paidOrderNo.value))
  let looking = false

  /** The newest is followed by its own dialog while a payment runs. */
  const lostOrders = () => leftOrders().slice(0, paymentRunning.value ? -1 : undefined)

  async function findPaid(orders: LeftOrder[]): Promise<LeftOrder | undefined> {
    const account = accountSignal()
    for (const order of orders) {
      const fate = await askFate(order.orderNo)
      if (account.aborted) return
      if (fate === 'paid') return order
      if (fate === 'over') forgetOrder(order.orderNo)
    }
  }

  async function look(longest = Infinity) {
    if (paidOrder.value || looking) return
    looking = true
    const found = await findPaid(
      lostOrders().filter(({ orderNo, placedAt }) => !isShown(orderNo) && Date.now() - placedAt < longest),
    )
    looking = false
    if (!found) return
    paidOrderNo.value = found.orderNo
    void showPaidOrder(found.orderNo)
  }

  void look()
  onWindowFocus(() => void look())
  pollWhileVisible(() => look(LIKELY_MS), LOOK_MS)

  function read(orderNo: string) {
    forgetOrder(orderNo)
    void look()
  }

  return { paidOrder, read }
}
