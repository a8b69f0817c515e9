import { computed, onScopeDispose, reactive, ref, watch } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import type { IconName, Tone } from '../../ui'
import { onWindowFocus } from '../window-focus'
import { forgetOrder, showPaidOrder } from './left-orders'

const ORDER_NUMBER = /^[\w-]{1,128}$/
const RECHECK_MS = 2000
const MOST_UNSETTLED = 30

const CONFIRMING = '正在确认到账，已付款时请勿重复付款。'
const GAVE_UP = '暂时还没有到账，已停止自动确认。已付款时请勿重复付款，稍后点「重新确认」查看。'

interface Ending {
  heading: string
  message: string
  icon: IconName
  tone: Tone
}

const paid: Ending = {
  heading: '支付已到账',
  message: '购买权益已到账，可以继续使用。',
  icon: 'check',
  tone: 'success',
}
/** The final states of an order. `failed` isn't one of them: the payment service may still report the money. */
const endings = new Map<string, Ending>([
  ['paid', paid],
  ['partially_refunded', paid],
  [
    'closed',
    {
      heading: '交易已关闭',
      message: '这笔交易已关闭。如需继续购买，请重新下单。',
      icon: 'close',
      tone: 'idle',
    },
  ],
  ['refunded', { heading: '订单已退款', message: '这笔订单已退款。', icon: 'rotate', tone: 'info' }],
])

/** Follows an order for about a minute or until it has ended, and again when the user returns or asks for it. */
export function useOrderResult(orderNo: () => string) {
  const status = ref('')
  const message = ref('')
  const failed = ref(false)
  const checking = ref(false)
  const latest = useLatest()
  let unsettled = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const ending = computed(() => endings.get(status.value))

  async function checkOrderStatus() {
    clearTimeout(timer)
    const check = latest.begin()
    checking.value = true
    const reply = ORDER_NUMBER.test(orderNo()) ? await api.getOrder(orderNo()).catch(() => null) : null
    if (check.aborted) return
    failed.value = !reply?.order
    if (!reply?.order) message.value = '暂时无法确认这笔订单。请确认登录的是付款账号，稍后重试。'
    else {
      status.value = reply.order.status
      const goesOn = !ending.value && ++unsettled < MOST_UNSETTLED
      if (goesOn) timer = setTimeout(checkOrderStatus, RECHECK_MS)
      message.value = ending.value?.message ?? (goesOn ? CONFIRMING : GAVE_UP)
      const shown = ending.value === paid && showPaidOrder(orderNo())
      if (ending.value) forgetOrder(orderNo())
      await shown
    }
    if (!check.aborted) checking.value = false
  }

  watch(
    orderNo,
    () => {
      status.value = ''
      message.value = '正在确认订单状态…'
      failed.value = false
      unsettled = 0
      void checkOrderStatus()
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(timer))
  onWindowFocus(() => {
    if (ending.value || checking.value) return
    unsettled = 0
    void checkOrderStatus()
  })

  const look = computed<Omit<Ending, 'message'>>(
    () =>
      ending.value ?? {
        heading: '确认支付结果',
        icon: failed.value ? 'alert' : 'clock',
        tone: failed.value ? 'warning' : 'info',
      },
  )
  return reactive({ look, message, checking, checkOrderStatus })
}
