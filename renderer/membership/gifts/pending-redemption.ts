import { shallowRef } from 'vue'
import type { Router } from 'vue-router'
import { accountSignal, onAccountReset } from '../../core/data'
import { goToClub, isAtClub } from '../club-page'

export interface GiftCodeRedemptionTarget {
  clubId: number
  code: string
}

/** A code that the club's page is about to take. It isn't in the page's address, because addresses are logged. */
export const pendingGiftCodeRedemption = shallowRef<GiftCodeRedemptionTarget | null>(null)

let removeHook: (() => void) | undefined

export function clearPendingGiftCodeRedemption(): void {
  removeHook?.()
  removeHook = undefined
  pendingGiftCodeRedemption.value = null
}
onAccountReset(clearPendingGiftCodeRedemption)

/** Opens the club's page and hands it the code. The code is dropped when the user leaves the page. */
export async function beginGiftCodeRedemption(
  router: Router,
  target: GiftCodeRedemptionTarget,
): Promise<void> {
  const account = accountSignal()
  const arrived = await goToClub(router, target.clubId)
  if (!arrived || account.aborted) throw new Error('未能打开目标俱乐部，请重试')
  clearPendingGiftCodeRedemption()
  removeHook = router.afterEach((_to, _from, failure) => {
    if (!failure && !isAtClub(router, target.clubId)) clearPendingGiftCodeRedemption()
  })
  pendingGiftCodeRedemption.value = target
}
