/*
 * Takes a gift code from a pending redemption to the payment dialog of its club, and from there to
 * another club if the user wants. `initialRedeemCode` is the code for the open dialog, and
 * `choosingGiftCode` the one for which a club is being chosen. Closing the membership flow empties
 * both, so the order of closing and setting matters throughout.
 */
import { ref, watch } from 'vue'
import {
  beginGiftCodeRedemption,
  clearPendingGiftCodeRedemption,
  pendingGiftCodeRedemption,
  type GiftCodeRedemptionTarget,
} from '../../../membership'
import type { ClubPage } from './club-page'
import type { ClubsMembers } from './members'
import type { MembershipFlow } from './membership'

/** Redeems a gift code with which the user has come to this club, and lets them choose another club for it. */
export function useGiftCodes(page: ClubPage, flow: MembershipFlow) {
  const initialRedeemCode = ref<string>()
  const choosingGiftCode = ref<string>()
  const giftCodeNavigating = ref(false)
  const giftCodeNavigationError = ref('')
  flow.onClose(() => {
    initialRedeemCode.value = choosingGiftCode.value = undefined
    giftCodeNavigationError.value = ''
  })

  function redeem(code: string | undefined) {
    // `openPayment` closes the flow first, which empties both codes, so the code can be set only
    // afterwards. If the dialog can't open, the code is dropped.
    if (flow.openPayment()) initialRedeemCode.value = code
  }

  watch(
    [pendingGiftCodeRedemption, page.selected, page.detail.errorText],
    ([pending, club, error]) => {
      // Waits until the club has loaded or failed to load. A redemption meant for another club
      // stays pending.
      if (pending?.clubId !== page.clubId.value || !(club || error)) return
      // Cleared before it is used, so later changes of the club or the error don't act on the same
      // code again.
      clearPendingGiftCodeRedemption()
      if (!club) return
      if (page.banned.value) page.channelError.value = '当前账号无法在此俱乐部兑换会员，请选择其他俱乐部'
      else redeem(pending.code)
    },
    { immediate: true },
  )

  function changeGiftCodeClub() {
    const code = initialRedeemCode.value
    if (!code) return
    // The code was read above because closing empties it; it is then set again as the one to
    // choose a club for.
    flow.close()
    choosingGiftCode.value = code
  }

  async function useGiftCodeAtClub(target: GiftCodeRedemptionTarget) {
    if (giftCodeNavigating.value) return
    giftCodeNavigating.value = true
    giftCodeNavigationError.value = ''
    try {
      await beginGiftCodeRedemption(page.router, target)
      choosingGiftCode.value = undefined
    } catch {
      // If the choice was closed meanwhile, its code is gone and the failure isn't shown.
      if (choosingGiftCode.value) giftCodeNavigationError.value = '未能打开目标俱乐部，请重试'
    }
    giftCodeNavigating.value = false
  }

  return {
    initialRedeemCode,
    choosingGiftCode,
    giftCodeNavigating,
    giftCodeNavigationError,
    changeGiftCodeClub,
    cancelGiftCodeClubChange: () => redeem(choosingGiftCode.value),
    useGiftCodeAtClub,
  } satisfies ClubsMembers
}
