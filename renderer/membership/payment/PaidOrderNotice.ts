import { defineComponent, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { turnToPage } from '../../navigation'
import { frameNotice } from '../../ui'
import { followArrivingMemberships } from '../expected-membership'
import { paymentRunning } from '../payment-running'
import { usePaidOrders } from './paid-orders'
import { goods } from './payment-props'

/** Reports orders that were paid unnoticed. Uses `frameNotice`, which is visible over dialogs and the chat, too. */
export default defineComponent(() => {
  const route = useRoute()
  const router = useRouter()
  const { paidOrder, read } = usePaidOrders((orderNo) => route.params.orderNo === orderNo)
  followArrivingMemberships()

  watch(
    [paidOrder, paymentRunning],
    ([order, paying], _before, onCleanup) => {
      if (!order) return
      const { orderNo, kind } = order
      const path = `/payment/result/${orderNo}`
      function open() {
        turnToPage()
        void router.push(path)
      }
      frameNotice.show(`${goods[kind].title}：订单 ${orderNo} 已支付到账，无需再次付款`, {
        tone: 'success',
        stays: true,
        about: path,
        // There is no button during another payment, because it would lead the user away from that payment.
        action: paying ? undefined : { label: '查看', run: open },
      })
      const isTold = () => frameNotice.notices.value.some(({ about }) => about === path)
      const stopWaiting = watch(isTold, () => read(orderNo))
      onCleanup(() => {
        stopWaiting()
        frameNotice.withdraw(path)
      })
    },
    { immediate: true },
  )
  return () => null
})
