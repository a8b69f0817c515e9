import { ref, watch } from 'vue'
import { accountEpoch, useLatest } from '../../core/data'
import { pollWhileVisible } from '../../ui'
import { paymentRunning } from '../payment-running'
import { onWindowFocus } from '../window-focus'
import { askFate, forgetOrder, leftOrders, showPaidOrder } from './left-orders'

const LOOK_MS = 10_000
/** After this nobody is likely to be paying any more: the order is asked for once, whenever the user comes back. */
const LIKELY_MS = 15 * 60_000

/** Finds, one at a time, the orders that were paid after the client had lost sight of them. */
export function usePaidOrders(isShown: (orderNo: string) => boolean) {
  const paidOrderNo = ref('')
  const latest = useLatest()
  const asked = new Set<string>()

  const isWorthAsking = ({ orderNo, placedAt }: { orderNo: string; placedAt: number }) =>
    !isShown(orderNo) && (Date.now() - placedAt < LIKELY_MS || !asked.has(orderNo))

  async function look() {
    const orders = leftOrders()
    const unread = orders.some(({ orderNo }) => orderNo === paidOrderNo.value)
    if (!unread) paidOrderNo.value = ''
    // The order of a running payment is followed by its own dialog.
    if (unread || paymentRunning.value) return
    const run = latest.begin()
    for (const { orderNo } of orders.filter(isWorthAsking)) {
      const fate = await askFate(orderNo)
      if (run.aborted || paymentRunning.value) return
      asked.add(orderNo)
      if (fate === 'over') forgetOrder(orderNo)
      if (fate !== 'paid') continue
      paidOrderNo.value = orderNo
      void showPaidOrder(orderNo)
      return
    }
  }

  pollWhileVisible(look, LOOK_MS)
  watch(paymentRunning, () => void look())
  onWindowFocus(() => {
    asked.clear()
    void look()
  })
  watch(accountEpoch, () => (paidOrderNo.value = ''), { flush: 'sync' })

  function read() {
    forgetOrder(paidOrderNo.value)
    void look()
  }

  return { paidOrderNo, read }
}
