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
 * The steps from the user's wish to a membership. Only one `intent` exists at a time.
 * begin → offer. If the last membership is still on its way, the user is told so first, and may still want the offer.
 * offer → tickets → paid   if day tickets can be used, and the user has some and wants to use them
 *       ↘ payment → paid   otherwise
 * paid  → the receipt, which the user closes. If the membership had another `goal`, the page continues with that goal
 *         once the account shows the membership.
 * The page also continues if the user gets the membership in another way meanwhile.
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

  /** Tells a user who has paid not to pay again. In `channelError`, the next failure would replace this text. */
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

  /** Offers to buy the membership with money instead of day tickets. */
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

  /** Continues with what the user wanted the membership for. After a plain subscription, nothing follows. */
  function goOn({ club, goal }: MembershipIntent) {
    closeMembership()
    if (goal !== 'subscribe') next[goal](club)
  }
  // Continues as soon as the account shows the membership, but lets a running payment end first.
  watch([intent, joinedClub, paymentRunning], ([own, , paying]) => {
    if (own && own.goal !== 'subscribe' && !paying && page.membershipActive()) goOn(own)
  })

  async function membershipPaid() {
    const own = intent.value
    // Nothing follows a plain subscription: the dialog shows its receipt, and the page says if the account is late.
    if (!own || own.goal === 'subscribe') return
    try {
      // The account mostly shows the membership already. An unnecessary request to a slow server would give the user
      // time to close the receipt, and the page wouldn't continue with what they paid for.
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
    /** Opens the payment dialog in place of any other. Returns false if the user can't buy a membership here. */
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
