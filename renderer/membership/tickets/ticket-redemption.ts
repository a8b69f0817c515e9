import { computed, onMounted, reactive, ref, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { api } from '../../core/api'
import { isRefusal } from '../../core/api/outcome'
import { featureFlags, useLatest } from '../../core/data'
import { failureText } from '../../ui'
import { expectMembership } from '../expected-membership'
import { extendedUntil, takeSnapshot } from '../membership-snapshot'
import { changePurchases, isRecent, purchases, type LeftRedemption } from '../purchases'
import { fetchTicketStatus, useTicketStatus } from './ticket-status'

const MOST_AT_ONCE = 200

export interface TicketRedemptionResult {
  accessUntil: string
  days: number
}

interface Options {
  redeemed: (result: TicketRedemptionResult) => void
  /** Called when a check has found no tickets. */
  unavailable?: () => void
  blocked?: () => boolean
}

/** Returns the unanswered redemption for this club, until the account shows that it has worked. */
export function leftRedemption(clubId: number | null): LeftRedemption | undefined {
  const left = purchases.value.redemption
  const isOpen = left?.membership.clubId === clubId && isRecent(left.since) && !extendedUntil(left.membership)
  return isOpen ? left : undefined
}

const forgetRedemption = () => changePurchases({ redemption: undefined })

export type TicketRedemption = ReturnType<typeof useTicketRedemption>

/** Redeems day tickets for days of membership, once: after a success, it stays busy until its owner is removed. */
export function useTicketRedemption(
  clubId: () => number | null,
  /** An empty number field has a text as its value. */
  quantity: MaybeRefOrGetter<number | string>,
  { redeemed, unavailable, blocked }: Options,
) {
  const status = useTicketStatus(() => featureFlags.ticket_usage)
  const checking = ref(true)
  const checked = ref(false)
  const busy = ref(false)
  const error = ref('')
  /** Kept after a failure. If only the reply was lost, the server recognises the retry and takes no more tickets. */
  let requestId: string | undefined
  const before = shallowRef<LeftRedemption>()
  const replyLost = ref(false)
  /** Continues the unanswered redemption of an earlier dialog, which may be from before a restart. */
  function recall() {
    const left = leftRedemption(clubId())
    before.value = left?.days === toValue(quantity) ? left : undefined
    requestId = before.value?.requestId
    replyLost.value = before.value !== undefined
  }
  recall()
  const checks = useLatest()
  const redemptions = useLatest()

  // At least the number of tickets in the unanswered redemption: the server may have taken them already. With the lower
  // balance, the user couldn't send the redemption again, and would be asked to pay instead.
  const balance = computed(() => Math.max(status.data.value?.ticket_balance ?? 0, before.value?.days ?? 0))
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
    // The user must read this before they pay, because the tickets may already have extended the membership.
    error.value = failure || (replyLost.value ? '上次兑换没有收到结果，请重试，不会重复使用日卡' : '')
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
    requestId ??= crypto.randomUUID()
    before.value ??= {
      requestId,
      days,
      balance: balance.value,
      membership: takeSnapshot(club),
      since: Date.now(),
    }
    const { membership } = before.value
    // Stored before the request is sent, because the client may end before the answer arrives.
    changePurchases({ redemption: before.value })
    let accessUntil: string
    try {
      const reply = await api.redeemTickets({ club_id: club, quantity: days, request_id: requestId })
      accessUntil = reply.access_until_after
      forgetRedemption()
      expectMembership(membership)
    } catch (failure) {
      error.value = failureText(failure, '兑换失败，请稍后重试')
      busy.value = false
      replyLost.value = !isRefusal(failure)
      if (replyLost.value) return void api.refreshMeAfterPurchase()
      before.value = undefined
      return forgetRedemption()
    }
    if (!redemption.aborted) redeemed({ accessUntil, days })
  }

  /** After a lost reply: the membership's new end, once the tickets are gone and the account shows the new days. */
  const arrivedUntil = computed(() => {
    if (!canRedeem.value || !replyLost.value || !before.value || !status.data.value) return
    const { balance: had, days, membership } = before.value
    return status.data.value.ticket_balance <= had - days ? extendedUntil(membership) : undefined
  })
  // The lost request counts as successful, even if the days came from elsewhere. Sent again, it could use more tickets.
  watch(arrivedUntil, (accessUntil) => {
    if (!accessUntil) return
    busy.value = true
    error.value = ''
    forgetRedemption()
    redeemed({ accessUntil, days: before.value!.days })
  })

  watch(
    [clubId, () => toValue(quantity)],
    ([club], [lastClub]) => {
      // With another quantity, the old redemption is void. With another club it isn't, because the user may come back.
      if (before.value && club === lastClub) forgetRedemption()
      recall()
      if (checked.value) error.value = ''
    },
    // Synchronous, so that a change counts even if it is undone within the same tick.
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
    /** Whether the user has tickets that can be used. */
    usable,
    /** Whether `TicketOffer` has something to show. */
    offerShown,
    error,
    canRedeem,
    checkBalance,
    redeem,
  })
}
