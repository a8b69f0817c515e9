import { ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { featureFlags } from '../../../core/data'

/** Whether each of the purchase dialogs is open. */
export function usePurchases() {
  const buyingGiftCodes = ref(false)
  const buyingTickets = ref(false)
  /** The order whose gift codes are shown. Empty: the codes of all orders. Null: the dialog is closed. */
  const viewingGiftCodes = ref<string | null>(null)
  const viewingTickets = ref(false)

  const route = useRoute()
  const router = useRouter()
  // A notice opens this page with `?tickets=1`. If the parameter stayed, going back would open the dialog again.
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
