import { computed, ref } from 'vue'
import { accountSignal } from '../../core/data'
import { pollWhileVisible } from '../../ui'
import { paymentRunning } from '../payment-running'
import type { LeftOrder } from '../purchases'
import { onWindowFocus } from '../window-focus'
import { askFate, forgetOrder, leftOrders, showPaidOrder } from './left-orders'

const LOOK_MS = 10_000
/** After this time, the order is probably not being paid. It is only checked when the user returns to the window. */
const LIKELY_MS = 15 * 60_000

/** Finds orders that were paid while the client no longer followed them. Reports them one after the other. */
export function usePaidOrders(isShown: (orderNo: string) => boolean) {
  const paidOrderNo = ref('')
  /** The paid order, until the user has read about it here or elsewhere. */
  const paidOrder = computed(() => leftOrders().find(({ orderNo }) => orderNo === paidOrderNo.value))
  let looking = false

  /** Returns the orders that no dialog follows. While a payment is running, its dialog follows the newest order. */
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
