// Not in arriving-membership.ts: the page's frame needs that file, and would take all of this into the first script.
import { watch } from 'vue'
import { useAccount } from '../core/data'
import { refreshMe } from '../core/session'
import { pollWhileVisible } from '../ui'
import { stillArriving } from './arriving-membership'
import { extendedUntil, type MembershipSnapshot } from './membership-snapshot'
import { changePurchases, purchases } from './purchases'

const LOOK_MS = 10_000

/** One was obtained just now. */
export function expectMembership(before: MembershipSnapshot): void {
  const others = stillArriving().filter(({ clubId }) => clubId !== before.clubId)
  changePurchases({ arriving: [...others, { ...before, since: Date.now() }] })
}

/** The same for days that the server gave, which names their end. */
export function expectMembershipUntil(clubId: number, end: string): void {
  const accessUntil = new Date(Date.parse(end) - 1).toISOString()
  expectMembership({ clubId, userId: useAccount().currentUser?.id, accessUntil })
}

/** Asks for the account until it shows them all, or they have taken too long. */
export function followArrivingMemberships(): void {
  /** Gone for good: a refund that takes the days back doesn't make them arrive once more. */
  function forgetOthers() {
    const arriving = stillArriving()
    if (arriving.length < purchases.value.arriving.length) changePurchases({ arriving })
  }
  pollWhileVisible(() => {
    forgetOthers()
    if (purchases.value.arriving.length) refreshMe().catch(() => {})
  }, LOOK_MS)
  watch(() => purchases.value.arriving.some(extendedUntil), forgetOthers, { immediate: true, flush: 'sync' })
}
