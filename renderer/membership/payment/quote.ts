import type { PaymentMethod, PriceOffer } from '@vostrala/api/records/commerce'
import { computed, reactive, ref } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'
import { goods, pricedClubId, type PaymentProps } from './payment-props'

const DAY = 86_400_000

export function promoRemaining(endsAt: string | null, now = Date.now()): string {
  const days = Math.ceil((Date.parse(endsAt ?? '') - now) / DAY)
  if (Number.isNaN(days)) return ''
  if (days <= 0) return '即将结束'
  return days === 1 ? '今天结束' : `还剩 ${days} 天`
}

export type Quote = ReturnType<typeof useQuote>

/** Loads the price and the payment methods, and calculates the total for the chosen quantity. */
export function useQuote(props: PaymentProps, enabled: () => boolean) {
  const loading = ref(true)
  const error = ref('')
  const offer = ref<PriceOffer | null>(null)
  const methods = ref<PaymentMethod[]>([])
  const methodCode = ref('')
  /** The quantity as typed. The valid number is `quantity`. */
  const typedQuantity = ref<number | string>(1)
  const ticketBalance = ref(0)
  const latest = useLatest()

  const maximum = computed(() => goods[props.kind].maximum)
  const quantity = computed(() =>
    Math.min(Math.max(Math.trunc(Number(typedQuantity.value)) || 1, 1), maximum.value),
  )
  const clampQuantity = () => void (typedQuantity.value = quantity.value)

  async function fetchPrice(): Promise<{ offer?: PriceOffer; balance?: number }> {
    const clubId = pricedClubId(props)
    if (clubId) return { offer: (await api.getClubPricing(clubId)).membership }
    const { membership, ticket, ticket_balance } = await api.getPricing()
    return { offer: props.kind === 'ticket' ? ticket : membership, balance: ticket_balance }
  }

  async function loadQuote() {
    const run = latest.begin()
    if (!enabled()) return void (loading.value = false)
    try {
      const [price, listed] = await Promise.all([fetchPrice(), api.listPaymentMethods()])
      if (run.aborted) return
      offer.value = price.offer ?? null
      ticketBalance.value = price.balance ?? ticketBalance.value
      methods.value = listed
      if (!listed.some(({ code }) => code === methodCode.value)) methodCode.value = listed[0]?.code ?? ''
      error.value = listed.length ? '' : '暂时没有可用的支付方式，请稍后再试'
    } catch (failure) {
      if (run.aborted) return
      error.value = failureText(failure, '价格加载失败')
    }
    loading.value = false
  }

  /** Starts again from the beginning, and shows that the price is loading. */
  function restart() {
    loading.value = enabled()
    error.value = ''
    void loadQuote()
  }

  return reactive({
    loading,
    error,
    offer,
    methods,
    methodCode,
    method: computed(() => methods.value.find(({ code }) => code === methodCode.value)),
    typedQuantity,
    quantity,
    maximum,
    ticketBalance,
    total: computed(() => (offer.value?.price_cents ?? 0) * quantity.value),
    saved: computed(() =>
      offer.value ? Math.max(0, offer.value.list_price_cents - offer.value.price_cents) * quantity.value : 0,
    ),
    clampQuantity,
    loadQuote,
    restart,
  })
}
