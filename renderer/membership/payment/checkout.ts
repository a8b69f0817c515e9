import type { Order, OrderCreated, PaymentMethod } from '@vostrala/api/records/commerce'
import { onScopeDispose, reactive, ref, watch, type Ref } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'
import { extendedUntil, takeSnapshot, type MembershipSnapshot } from '../membership-snapshot'
import { useEarlierOrders } from './earlier-orders'
import { cancelOrder, fateOf, forgetOrder, keepOrder, showPaidOrder, type Fate } from './left-orders'
import { useOrderPoll } from './order-poll'
import { pricedClubId, type PaymentPaid, type PaymentProps, type PaymentStage } from './payment-props'
import type { Quote } from './quote'

/*
 * quote   → paying   the user orders
 * paying  → waiting  the order exists                 → quote  it was refused, or an earlier order may be paid
 * waiting → done     it is paid and `/me` was asked   → quote  it failed, was closed, or was abandoned in place
 */

interface PayPath {
  hint: string
  testMode?: boolean
  checkoutUrl?: string
  qrText?: string
}

const scanners: Record<string, string> = { alipay: '支付宝', wechat: '微信' }

/** Why an order that couldn't be cancelled may still cost money. */
const stillOwed: Partial<Record<Fate, string>> = {
  underway: '正在确认到账',
  open: '订单还可以付款',
  unknown: '暂时无法确认订单状态',
}

function payPath(method: PaymentMethod, pay: OrderCreated['pay'] | undefined): PayPath {
  // A test order may come with a payment address or a QR code. They could charge real money, so they aren't used.
  if (method.test_mode === true)
    return { testMode: true, hint: '这是测试支付，不会扣款。确认后会实际发放本环境的购买权益' }
  if (pay?.redirect_url) return { checkoutUrl: pay.redirect_url, hint: '请在支付宝收银台窗口完成支付' }
  if (pay?.qr_code)
    return { qrText: pay.qr_code, hint: `请使用${scanners[method.gateway] ?? '手机'}扫码完成支付` }
  return { hint: '正在等待支付结果' }
}

/** Creates an order and follows it until it has ended. There is only one order at a time. */
export function useCheckout(
  props: PaymentProps,
  stage: Ref<PaymentStage>,
  quote: Quote,
  on: { paid: (paid?: PaymentPaid) => void; close: () => void },
) {
  /** Aborted when the dialog is closed. */
  const dialog = useLatest().begin()
  const error = ref('')
  const orderNo = ref('')
  const path = ref<PayPath | null>(null)
  const testConfirmed = ref(false)
  /** What is being done with the waiting order. Only one of these can run at a time. */
  const work = ref<'simulating' | 'settling' | 'abandoning' | null>(null)
  const poll = useOrderPoll(() => work.value === 'abandoning')
  const earlier = useEarlierOrders(props)
  // An order that seemed to have failed may be paid after all. The error about it is wrong then.
  watch(
    () => earlier.news,
    (news) => news && (error.value = ''),
  )
  /** The club's membership before the order. */
  let snapshot: MembershipSnapshot | undefined
  /** The order that couldn't be cancelled, once the user has been told so. */
  let uncancelledOrderNo = ''

  const staysOpen = () => Boolean(props.inline || props.returnToQuoteOnAbandon)
  const idle = () => stage.value === 'waiting' && !work.value
  const stillWaitsFor = (number: string) =>
    !dialog.aborted && stage.value === 'waiting' && orderNo.value === number && work.value !== 'settling'

  async function placeOrder() {
    const { method, quantity } = quote
    const clubId = pricedClubId(props)
    error.value = ''
    stage.value = 'paying'
    const mayOrder = await earlier.makeWay()
    if (dialog.aborted) return
    if (!mayOrder) return backToQuote('')
    snapshot = clubId ? takeSnapshot(clubId) : undefined
    try {
      if (!method) throw new Error('请选择支付方式')
      // If the answer gets lost, the order isn't searched for: without the answer, nobody knows how to pay it.
      const { order, pay } = await api.createOrder({
        kind: props.kind,
        club_id: clubId,
        quantity,
        gateway: method.gateway,
        account_code: method.code,
      })
      if (dialog.aborted) return
      orderNo.value = order.order_no
      keepOrder({ orderNo: order.order_no, kind: props.kind, clubId, before: snapshot })
      path.value = payPath(method, pay)
    } catch (failure) {
      return backToQuote(failureText(failure, '下单失败'))
    }
    stage.value = 'waiting'
    poll.start(orderNo.value, (reply) => {
      const { order_no, status } = reply.order
      const fate = fateOf(reply)
      if (fate === 'paid') return void settle(reply)
      if (fate === 'over') forgetOrder(order_no)
      else if (status !== 'failed') return
      backToQuote(status === 'refunded' ? '这笔订单已退款' : '这笔支付没有完成，可以重新下单')
    })
    await reopenCheckout()
  }

  async function reopenCheckout() {
    const [number, url] = [orderNo.value, path.value?.checkoutUrl]
    if (!url) return
    error.value = ''
    try {
      await bridge().app.openPaymentWindow(number, url)
    } catch (failure) {
      if (stillWaitsFor(number)) error.value = failureText(failure, '收银台打开失败，请重试')
    }
  }

  function closeCheckoutWindow() {
    if (!path.value?.checkoutUrl) return
    bridge()
      .app.closePaymentWindow(orderNo.value)
      .catch(() => {})
  }

  function stopWaiting() {
    poll.stop()
    closeCheckoutWindow()
  }

  function backToQuote(message: string) {
    stopWaiting()
    path.value = null
    orderNo.value = ''
    testConfirmed.value = false
    work.value = null
    error.value = message
    stage.value = 'quote'
  }

  async function settle({ ticket_balance }: Order) {
    work.value = 'settling'
    error.value = ''
    stopWaiting()
    // `path` still asks the user to pay. It must disappear now, because the account may take long to load.
    path.value = null
    quote.ticketBalance = ticket_balance ?? quote.ticketBalance
    const refreshed = await showPaidOrder(orderNo.value)
    if (dialog.aborted) return
    forgetOrder(orderNo.value)
    stage.value = 'done'
    work.value = null
    if (props.kind !== 'membership') return on.paid()
    const accessUntil = refreshed && snapshot?.clubId === pricedClubId(props) && extendedUntil(snapshot)
    on.paid({ method: 'payment', ...(accessUntil && { accessUntil }) })
  }

  async function confirmTestPayment() {
    if (!idle() || testConfirmed.value) return
    const number = orderNo.value
    work.value = 'simulating'
    error.value = ''
    const failure = await api.simulatePayment(number).then(
      () => '',
      (reason: unknown) => failureText(reason, '测试付款失败，请重试'),
    )
    // If a poll has found the end of the order meanwhile, this answer no longer matters.
    if (!stillWaitsFor(number)) return
    work.value = null
    error.value = failure
    testConfirmed.value = !failure
    if (!failure) path.value = { testMode: true, hint: '已确认测试付款，正在等待到账' }
  }

  async function abandonPayment() {
    if (!idle()) return
    const number = orderNo.value
    work.value = 'abandoning'
    if (!staysOpen()) closeCheckoutWindow()
    const { fate, failure, reply } = await cancelOrder(number)
    work.value = null
    if (dialog.aborted) return
    if (reply && fate === 'paid') return settle(reply)
    if (fate === 'over') {
      forgetOrder(number)
      return leave('')
    }
    if (uncancelledOrderNo === number) return leave('上一笔订单还没有取消，已付款时请勿重复付款。')
    uncancelledOrderNo = number
    error.value = `未能取消订单：${failureText(failure, '请稍后再试')}。${stillOwed[fate]}，已付款时请勿重复付款。再次点击「放弃支付」将直接离开。`
  }

  function leave(warning: string) {
    if (staysOpen()) return backToQuote(warning)
    poll.stop()
    on.close()
  }

  // The order itself isn't cancelled. If the checkout has led the user to the result page, that page follows the order.
  onScopeDispose(closeCheckoutWindow)

  return reactive({
    error,
    earlier,
    orderNo,
    path,
    testConfirmed,
    work,
    placeOrder,
    reopenCheckout,
    confirmTestPayment,
    abandonPayment,
  })
}
