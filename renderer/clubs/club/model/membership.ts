import type { Club } from '@vostrala/api/records/clubs'
import { computed, ref, shallowRef, watch } from 'vue'
import { api } from '../../../core/api'
import { featureFlags } from '../../../core/data'
import { formatMoney } from '../../../core/format'
import { inTime } from '../../../core/request'
import { useResource } from '../../../core/resources'
import {
  isMembershipArriving,
  paymentRunning,
  promoRemaining,
  type TicketRedemptionResult,
} from '../../../membership'
import { useClubRoomAccess } from '../../../rooms'
import { failureText } from '../../../ui'
import type { ClubPage } from './club-page'
import type { ClubsMembers } from './members'

/*
 * Each way to a membership starts with an intent, and at most one is under way:
 * begin → offer, or first told that the last membership is still on its way → offer, if the user wants one more
 * offer → tickets → paid   where day tickets can be used, as long as the user has some and wants to
 *       ↘ payment → paid
 * paid  → its receipt, which the user closes; or what the membership was wanted for, once the account shows it
 * A membership that comes another way meanwhile leads on as well.
 */
type Goal = 'subscribe' | 'create-room' | 'checkin'

interface MembershipIntent {
  club: Club
  goal: Goal
}

export type MembershipFlow = ReturnType<typeof useMembership>

export function useMembership(
  page: ClubPage,
  next: Record<Exclude<Goal, 'subscribe'>, (club: Club) => unknown>,
) {
  const { clubId, selected, joinedClub, banned, channelError } = page
  const access = useClubRoomAccess(() => clubId.value)
  const pricing = useResource('club-pricing', () => [clubId.value], { enabled: page.shown })

  const intent = shallowRef<MembershipIntent | null>(null)
  const awaitedMembership = shallowRef<MembershipIntent | null>(null)
  const ticketClub = shallowRef<Club | null>(null)
  const buyingClub = shallowRef<Club | null>(null)
  const ticketReceipt = shallowRef<({ club: Club } & TicketRedemptionResult) | null>(null)
  const closings: (() => void)[] = []

  /** Apart from other failures, whose next one would take its place: the user must not pay again. */
  const unseenPurchase = ref('')
  const forgetPurchase = () => void (unseenPurchase.value = '')
  page.onLeave(forgetPurchase)
  watch(joinedClub, () => page.membershipActive() && forgetPurchase())

  const membershipArriving = computed(() => isMembershipArriving(clubId.value))

  function closeMembership() {
    intent.value = awaitedMembership.value = null
    ticketClub.value = buyingClub.value = ticketReceipt.value = null
    for (const close of closings) close()
  }
  page.onLeave(closeMembership)

  function begin(goal: Goal): boolean {
    if (!selected.value || !page.session.value || banned.value || intent.value) return false
    channelError.value = ''
    intent.value = { club: selected.value, goal }
    return true
  }

  /** Money instead of day tickets. */
  function rechargeMembership() {
    if (!intent.value) return
    const { club, goal } = intent.value
    ticketClub.value = null
    if (goal !== 'checkin' || featureFlags.payments || featureFlags.ticket_usage) buyingClub.value = club
    else {
      closeMembership()
      channelError.value = '当前俱乐部会员未生效，会员开通暂不可用'
    }
  }

  function offerMembership() {
    awaitedMembership.value = null
    if (intent.value && featureFlags.ticket_usage) ticketClub.value = intent.value.club
    else rechargeMembership()
  }

  function want(goal: Goal) {
    if (!begin(goal)) return
    if (membershipArriving.value) awaitedMembership.value = intent.value
    else offerMembership()
  }
  watch(
    () => featureFlags.ticket_usage,
    (on) => {
      if (!on && ticketClub.value) rechargeMembership()
    },
  )

  /** To what the membership was wanted for; a renewal is wanted for itself. */
  function goOn({ club, goal }: MembershipIntent) {
    closeMembership()
    if (goal !== 'subscribe') next[goal](club)
  }
  // A payment first ends by itself, and then leads on too.
  watch([intent, joinedClub, paymentRunning], ([own, , paying]) => {
    if (own && own.goal !== 'subscribe' && !paying && page.membershipActive()) goOn(own)
  })

  async function membershipPaid() {
    const own = intent.value
    // A renewal ends in its dialog, which is the receipt now. Where the account lags behind it, the page says so.
    if (!own || own.goal === 'subscribe') return
    try {
      // Mostly the account shows it by now. Asked again for nothing, a slow server would let the user close the receipt,
      // and with it what they paid for.
      if (!page.membershipActive()) await inTime(api.refreshMe())
      if (intent.value !== own) return
      if (!page.membershipActive()) throw new Error('会员权益尚未同步，请刷新后重试原操作')
    } catch (failure) {
      if (intent.value !== own) return
      closeMembership()
      const reason = failureText(failure, '会员状态刷新失败')
      unseenPurchase.value = `会员开通已成功，但未能继续原操作：${reason}。请刷新后重试，无需重复兑换或充值。`
      return
    }
    goOn(own)
  }

  function ticketsRedeemed(result: TicketRedemptionResult) {
    if (intent.value?.goal !== 'subscribe') return membershipPaid()
    ticketReceipt.value = { club: intent.value.club, ...result }
    ticketClub.value = null
  }

  return {
    want,
    /** Straight to the payment's dialog, in place of whatever was open. */
    openPayment(): boolean {
      closeMembership()
      if (!begin('subscribe')) return false
      buyingClub.value = selected.value
      return true
    },
    close: closeMembership,
    onClose: (close: () => void) => void closings.push(close),
    members: {
      expiresAt: computed(() => joinedClub.value?.access_until ?? null),
      subscribed: access.subscribed,
      canCreateRoom: access.canCreateRoom,
      roomAccessLoading: access.loading,
      roomAccessError: access.error,
      refreshRoomAccess: access.refresh,
      pricing: pricing.data,
      money: formatMoney,
      promoLeft: promoRemaining,
      membershipArriving,
      awaitedMembership,
      ticketClub,
      buyingClub,
      ticketReceipt,
      unseenPurchase,
      subscribeMembership: () => want('subscribe'),
      renewMembershipForRoom: () => want('create-room'),
      offerMembership,
      rechargeMembership,
      closeMembership,
      membershipPaid,
      ticketsRedeemed,
    } satisfies ClubsMembers,
  }
}
