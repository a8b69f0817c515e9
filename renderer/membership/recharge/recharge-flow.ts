import { reactive, ref, shallowRef, watch } from 'vue'
import { useRouter } from 'vue-router'
import { accountEpoch, featureFlags, useAccount, useLatest } from '../../core/data'
import { goToClub } from '../club-page'
import { myMembership } from '../my-membership'
import type { PaymentPaid } from '../payment/payment-props'
import type { TicketRedemptionResult } from '../tickets/ticket-redemption'

/*
 * select  → tickets, or payment where day tickets can't be used
 * tickets → done, or payment when the user has none or prefers to pay
 * payment → done
 * An event that belongs to another step is ignored.
 */
type Step = 'select' | 'tickets' | 'payment' | 'done'

export type MembershipReceipt = Omit<PaymentPaid, 'method'> & { method: PaymentPaid['method'] | 'ticket' }

export function useRechargeFlow(close: () => void) {
  const router = useRouter()
  const account = useAccount()
  const step = ref<Step>('select')
  const club = shallowRef<{ id: number; name: string }>()
  const receipt = shallowRef<MembershipReceipt>()
  const navigating = ref(false)
  const navigationError = ref('')
  const latest = useLatest()

  function advance(next: Step) {
    if (featureFlags.ticket_usage || featureFlags.payments) step.value = next
    else close()
  }

  function choose(chosen: { id: number; name: string }) {
    if (step.value !== 'select' || !account.currentUser || myMembership(chosen.id)?.banned_at) return
    club.value = chosen
    advance(featureFlags.ticket_usage ? 'tickets' : 'payment')
  }

  function finish(from: Step, result: MembershipReceipt) {
    if (step.value !== from) return
    receipt.value = result
    step.value = 'done'
  }

  async function openClubPage() {
    if (!club.value || navigating.value) return
    const navigation = latest.begin()
    navigating.value = true
    navigationError.value = ''
    const arrived = await goToClub(router, club.value.id)
    navigating.value = false
    if (navigation.aborted) return
    if (arrived) close()
    else navigationError.value = '未能打开俱乐部，请重试'
  }

  watch([accountEpoch, () => account.currentUser?.id], () => close(), { flush: 'sync' })

  return reactive({
    step,
    club,
    receipt,
    navigating,
    navigationError,
    choose,
    toPayment: () => void (step.value === 'tickets' && advance('payment')),
    redeemed: (result: TicketRedemptionResult) => finish('tickets', { method: 'ticket', ...result }),
    paid: (paid?: PaymentPaid) => finish('payment', paid ?? { method: 'payment' }),
    openClubPage,
  })
}
