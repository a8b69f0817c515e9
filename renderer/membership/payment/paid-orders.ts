import { shallowRef, watch } from 'vue'
import { accountEpoch, accountSignal } from '../../core/data'
import { pollWhileVisible } from '../../ui'
import { paymentRunning } from '../payment-running'
import { onWindowFocus } from '../window-focus'
import { askFate, forgetOrder, leftOrders, showPaidOrder, type LeftOrder } from './left-orders'

const LOOK_MS = 10_000
/** After this nobody is likely to be paying any more: the order is asked for only when the user comes back. */
const LIKELY_MS = 15 * 60_000

/** Finds, one at a time, the orders that were paid after the client had lost sight of them. */
export function usePaidOrders(isShown: (orderNo: string) => boolean) {
  const paidOrder = shallowRef<LeftOrder | null>(null)
  let looking = false

  async function findPaid(orders: LeftOrder[]): Promise<LeftOrder | undefined> {
    const account = accountSignal()
    for (const order of orders) {
      const fate = await askFate(order.orderNo)
      // The order of a payment that runs now is followed by its own dialog.
      if (account.aborted || paymentRunning.value) return
      if (fate === 'paid') return order
      if (fate === 'over') forgetOrder(order.orderNo)
    }
  }

  async function look(longest = Infinity) {
    const orders = leftOrders()
    // The user may have read of it elsewhere.
    if (!orders.some(({ orderNo }) => orderNo === paidOrder.value?.orderNo)) paidOrder.value = null
    if (paidOrder.value || looking || paymentRunning.value) return
    looking = true
    const found = await findPaid(
      orders.filter(({ orderNo, placedAt }) => !isShown(orderNo) && Date.now() - placedAt < longest),
    )
    looking = false
    if (!found) return
    paidOrder.value = found
    void showPaidOrder(found.orderNo)
  }

  void look()
  onWindowFocus(() => void look())
  pollWhileVisible(() => look(LIKELY_MS), LOOK_MS)
  watch(accountEpoch, () => (paidOrder.value = null), { flush: 'sync' })

  function read() {
    if (paidOrder.value) forgetOrder(paidOrder.value.orderNo)
    void look()
  }

  return { paidOrder, read }
}
