import { computed, onMounted, reactive, ref, watch } from 'vue'
import { featureFlags, onResourceChange, useAccount } from '../../core/data'
import { pollWhileVisible } from '../../ui'
import { usePaymentRunning } from '../payment-running'
import { useCheckout } from './checkout'
import { useCodeRedemption } from './code-redemption'
import { goods, type PaymentPaid, type PaymentProps, type PaymentStage } from './payment-props'
import { useQuote } from './quote'

interface Listeners {
  paid: (paid?: PaymentPaid) => void
  close: () => void
  busy: (busy: boolean) => void
}

export type PaymentModel = ReturnType<typeof usePaymentModel>

export function usePaymentModel(props: PaymentProps, on: Listeners) {
  const account = useAccount()
  const stage = ref<PaymentStage>('quote')
  const realnameOpen = ref(false)

  const redeemOnly = computed(() => props.kind === 'membership' && props.initialRedeemCode !== undefined)
  const checkoutEnabled = computed(() => featureFlags.payments && !redeemOnly.value)
  const realnameRequired = computed(
    () => Boolean(account.currentUser?.phone) && account.currentUser?.realname_verified === false,
  )
  const mayStart = () => stage.value === 'quote' && !props.inline?.disabled

  const quote = useQuote(props, () => checkoutEnabled.value)
  const checkout = useCheckout(props, stage, quote, on)
  const redemption = useCodeRedemption(props, mayStart, ({ access_until, days }) => {
    stage.value = 'done'
    on.paid({ method: 'redeem', accessUntil: access_until, days })
  })

  const ordering = computed(() => stage.value === 'paying' || stage.value === 'waiting')
  const busy = computed(() => ordering.value || redemption.redeeming)
  // Synchronous, so that the owner can disable its offer of day tickets before a second click reaches that button.
  watch(busy, (now) => on.busy(now), { flush: 'sync' })
  usePaymentRunning(() => busy.value || stage.value === 'done')

  const canPay = computed(
    () => mayStart() && checkoutEnabled.value && Boolean(quote.method) && !redemption.redeeming,
  )

  async function startCheckout() {
    if (!canPay.value) return
    quote.clampQuantity()
    if (!realnameRequired.value) {
      quote.error = ''
      await checkout.placeOrder()
    } else if (props.inline) checkout.error = '请先在个人中心完成实名认证'
    else realnameOpen.value = true
  }

  function closeRealname() {
    realnameOpen.value = false
    if (!realnameRequired.value) checkout.error = ''
  }

  function lookAtEarlierOrders() {
    if (stage.value === 'quote' && checkoutEnabled.value) void checkout.earlier.look()
  }
  // The user may pay an earlier order on the phone while this dialog is open.
  pollWhileVisible(lookAtEarlierOrders, 10_000)

  onMounted(quote.loadQuote)
  onResourceChange(['pricing', 'club-pricing', 'ticket-status'], () => {
    if (stage.value === 'quote') return quote.loadQuote()
  })
  watch(checkoutEnabled, () => {
    if (stage.value !== 'quote') return
    checkout.error = ''
    quote.restart()
  })

  const doneText = computed(
    () =>
      redemption.success ||
      {
        gift_code: `${quote.quantity} 个兑换码已到账。可以自己使用，也可以复制给好友。默认有效期为付款后 7 天，以每个码显示的到期时间为准。到期未使用部分自动原路退款。`,
        ticket: `日卡已到账，当前有 ${quote.ticketBalance} 张可用于兑换俱乐部会员`,
        membership: `会员已开通，欢迎加入${props.clubName ?? ''}`,
      }[props.kind],
  )

  return reactive({
    stage,
    ordering,
    busy,
    title: computed(() => (redeemOnly.value ? '兑换会员' : goods[props.kind].title)),
    redeemOnly,
    /** Whether the dialog shows the price and the payment methods. */
    quoting: computed(() => checkoutEnabled.value && stage.value === 'quote'),
    error: computed(() => checkout.error || quote.error),
    realnameRequired,
    realnameOpen,
    canPay,
    doneText,
    quote,
    checkout,
    redemption,
    startCheckout,
    closeRealname,
  })
}
