import { defineComponent, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { turnToPage } from '../../navigation'
import { frameNotice } from '../../ui'
import { followArrivingMemberships } from '../expected-membership'
import { paymentRunning } from '../payment-running'
import { usePaidOrders } from './paid-orders'
import { goods } from './payment-props'

/** Draws nothing itself: whoever has paid is to read of it in a dialog and over the chat, too. */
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
        // No button during another payment: it would lead away from that one.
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
