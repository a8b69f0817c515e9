import { computed, reactive, ref, watch } from 'vue'
import { api } from '../../core/api'
import { CHECKOUT_LIMIT_MS } from '../../core/api/families'
import { useLatest } from '../../core/data'
import { inTime } from '../../core/request'
import { isMembershipArriving } from '../arriving-membership'
import { useTicketRedemption, type TicketRedemption } from '../tickets/ticket-redemption'
import type { SandlotAccess } from './sandlot-access'

export function useMembershipPanel(
  access: () => SandlotAccess,
  on: { activated: () => void; busy: (busy: boolean) => void },
) {
  const latest = useLatest()
  const clubId = ref(access().preferredClubId)
  const paymentBusy = ref(false)
  /** Whether the user has got a membership in this panel. The account may not show it yet. */
  const obtained = ref(false)
  const syncing = ref(false)

  /** Whether the user has got a membership. One from elsewhere only counts once no payment or redemption runs here. */
  const activated = computed(
    () =>
      obtained.value ||
      (!paymentBusy.value &&
        !tickets.busy &&
        access().eligibleClubs.some((club) => isMembershipArriving(club.id))),
  )

  const tickets: TicketRedemption = useTicketRedemption(() => clubId.value, 1, {
    redeemed: () => void syncEligibility(),
    blocked: () => paymentBusy.value || activated.value,
  })

  const busy = computed(() => syncing.value || (!activated.value && (paymentBusy.value || tickets.busy)))
  // Synchronous: the owner removes the panel as soon as the user has access, unless it knows that the panel is busy.
  watch(busy, (now) => on.busy(now), { flush: 'sync' })

  watch([() => access().eligibleClubs, () => access().preferredClubId, busy], ([clubs, preferred]) => {
    if (!busy.value && !clubs.some((club) => club.id === clubId.value)) clubId.value = preferred
  })

  async function syncEligibility() {
    if (syncing.value) return
    const sync = latest.begin()
    syncing.value = true
    obtained.value = true
    if (!access().canCreateNow()) {
      const asked = Promise.allSettled([api.refreshMe(), access().catalog.refetch()])
      await inTime(asked, CHECKOUT_LIMIT_MS).catch(() => {})
      if (sync.aborted) return
    }
    if (access().canCreateNow()) on.activated()
    syncing.value = false
  }

  return reactive({ clubId, paymentBusy, activated, syncing, busy, tickets, syncEligibility })
}
