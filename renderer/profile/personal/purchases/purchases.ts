import { ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { featureFlags } from '../../../core/data'

/** Which of the purchase dialogs are open. */
export function usePurchases() {
  const buyingGiftCodes = ref(false)
  const buyingTickets = ref(false)
  /** An order's number opens the list on what that order bought, an empty one on everything. */
  const viewingGiftCodes = ref<string | null>(null)
  const viewingTickets = ref(false)

  const route = useRoute()
  const router = useRouter()
  // A notice leads here with `?tickets=1`; without it in the address, going back doesn't open them again.
  watch(
    () => route.query.tickets,
    (wanted) => {
      if (!wanted) return
      if (featureFlags.ticket_usage || featureFlags.ticket_purchase) viewingTickets.value = true
      const { tickets: _, ...query } = route.query
      void router.replace({ query })
    },
    { immediate: true },
  )

  return {
    buyingGiftCodes,
    buyingTickets,
    viewingGiftCodes,
    viewingTickets,
    viewBoughtGiftCodes(orderNo: string) {
      buyingGiftCodes.value = false
      viewingGiftCodes.value = orderNo
    },
  }
}
