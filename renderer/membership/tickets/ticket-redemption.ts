import { computed, onMounted, reactive, ref, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { api } from '../../core/api'
import { isRefusal } from '../../core/api/outcome'
import { accountState, featureFlags, useLatest } from '../../core/data'
import { failureText } from '../../ui'
import { expectMembership } from '../arriving-membership'
import { extendedUntil, takeSnapshot, type MembershipSnapshot } from '../membership-snapshot'
import { fetchTicketStatus, useTicketStatus } from './ticket-status'

const MOST_AT_ONCE = 200

export interface TicketRedemptionResult {
  accessUntil: string
  days: number
}

interface Options {
  redeemed: (result: TicketRedemptionResult) => void
  /** A check found no ticket. */
  unavailable?: () => void
  blocked?: () => boolean
}

/** The last redemption whose reply got lost. Whoever closed its dialog and tries anew must not spend the tickets twice. */
const unanswered = accountState<{ requestId: string; days: number; before: MembershipSnapshot } | null>(
  () => null,
)

/** Its request, as long as the account doesn't show what became of it. */
function unansweredRequest(clubId: number, days: number): string | undefined {
  const last = unanswered.value
  if (last?.before.clubId === clubId && last.days === days && !extendedUntil(last.before))
    return last.requestId
}

export type TicketRedemption = ReturnType<typeof useTicketRedemption>

/** Turns day tickets into days of membership, once: after a success it stays busy until its owner goes. */
export function useTicketRedemption(
  clubId: () => number | null,
  /** A number field that was emptied holds a text. */
  quantity: MaybeRefOrGetter<number | string>,
  { redeemed, unavailable, blocked }: Options,
) {
  const status = useTicketStatus(() => featureFlags.ticket_usage)
  const checking = ref(true)
  const checked = ref(false)
  const busy = ref(false)
  const error = ref('')
  /** Kept over a failure: when only the reply was lost, the server knows the second try for the first. */
  let requestId: string | undefined
  /** How things stood before a redemption that the server has not refused, and so may have carried out. */
  const before = shallowRef<{ balance: number; membership: MembershipSnapshot }>()
  const replyLost = ref(false)
  const checks = useLatest()
  const redemptions = useLatest()

  // The balance from `before`, because the server may have taken the tickets although its reply was lost: with what is
  // left the user could not send the redemption again, and would be offered a payment.
  const balance = computed(() => before.value?.balance ?? status.data.value?.ticket_balance ?? 0)
  const maximum = computed(() => Math.min(balance.value, MOST_AT_ONCE))
  const hasBalance = computed(() => checked.value && !status.errorText.value && status.data.value !== null)
  const usable = computed(() => featureFlags.ticket_usage && hasBalance.value && balance.value > 0)
  const offerShown = computed(
    () => featureFlags.ticket_usage && (checking.value || usable.value || error.value !== ''),
  )

  const canRedeem = computed(() => {
    const count = toValue(quantity)
    const fits = typeof count === 'number' && Number.isInteger(count) && count >= 1 && count <= maximum.value
    return fits && usable.value && clubId() !== null && !checking.value && !busy.value && !blocked?.()
  })

  async function checkBalance() {
    const check = checks.begin()
    checking.value = true
    checked.value = false
    error.value = ''
    const failure = await fetchTicketStatus().then(
      (answer) => (answer ? '' : '未能读取日卡余额，请重试'),
      (reason: unknown) => failureText(reason, '读取日卡余额失败，请重试'),
    )
    if (check.aborted) return
    error.value = failure
    checked.value = !failure
    checking.value = false
    if (!failure && balance.value < 1) unavailable?.()
  }

  async function redeem() {
    const club = clubId()
    if (club === null || !canRedeem.value) return
    const days = Number(toValue(quantity))
    const redemption = redemptions.begin()
    busy.value = true
    error.value = ''
    requestId ??= unansweredRequest(club, days) ?? crypto.randomUUID()
    const { membership } = (before.value ??= { balance: balance.value, membership: takeSnapshot(club) })
    let accessUntil: string
    try {
      const reply = await api.redeemTickets({ club_id: club, quantity: days, request_id: requestId })
      accessUntil = reply.access_until_after
      unanswered.value = null
      expectMembership(membership)
    } catch (failure) {
      error.value = failureText(failure, '兑换失败，请稍后重试')
      busy.value = false
      replyLost.value = !isRefusal(failure)
      unanswered.value = replyLost.value ? { requestId, days, before: membership } : null
      if (replyLost.value) void api.refreshMeAfterPurchase()
      else before.value = undefined
      return
    }
    if (!redemption.aborted) redeemed({ accessUntil, days })
  }

  // The account shows the days that were asked for: the same request once more only fetches the lost reply.
  watch(
    () => replyLost.value && before.value && extendedUntil(before.value.membership),
    (arrived) => arrived && redeem(),
  )

  watch(
    [clubId, () => toValue(quantity)],
    () => {
      if (requestId) unanswered.value = null
      requestId = before.value = undefined
      replyLost.value = false
      if (checked.value) error.value = ''
    },
    // A change that is undone within the tick is a change too.
    { flush: 'sync' },
  )

  const checkIfOn = () => void (featureFlags.ticket_usage && checkBalance())
  onMounted(checkIfOn)
  watch(() => featureFlags.ticket_usage, checkIfOn)

  return reactive({
    balance,
    maximum,
    busy,
    checking,
    hasBalance,
    /** There are tickets to offer. */
    usable,
    /** `TicketOffer` has something to say. */
    offerShown,
    error,
    canRedeem,
    checkBalance,
    redeem,
  })
}
