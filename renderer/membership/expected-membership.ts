// The page's frame imports arriving-membership.ts. If this code were there, all of it would be in the first script.
import { watch } from 'vue'
import { useAccount } from '../core/data'
import { refreshMe } from '../core/session'
import { pollWhileVisible } from '../ui'
import { stillArriving } from './arriving-membership'
import { extendedUntil, type MembershipSnapshot } from './membership-snapshot'
import { changePurchases, purchases } from './purchases'

const LOOK_MS = 10_000

/** Called when the user has just got a membership. `before` is the state that the account still shows. */
export function expectMembership(before: MembershipSnapshot): void {
  const others = stillArriving().filter(({ clubId }) => clubId !== before.clubId)
  changePurchases({ arriving: [...others, { ...before, since: Date.now() }] })
}

/** Like `expectMembership`, for days that the server has given. Only their end is known, not the state before. */
export function expectMembershipUntil(clubId: number, end: string): void {
  const accessUntil = new Date(Date.parse(end) - 1).toISOString()
  expectMembership({ clubId, userId: useAccount().currentUser?.id, accessUntil })
}

/** Loads the account again until it shows all new memberships, or until they have taken too long. */
export function followArrivingMemberships(): void {
  /** Forgets arrived memberships. Otherwise, they would count as new again after a refund that takes the days back. */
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
