import { watch } from 'vue'
import { useAccount } from '../core/data'
import { refreshMe } from '../core/session'
import { pollWhileVisible } from '../ui'
import { extendedUntil, type MembershipSnapshot } from './membership-snapshot'
import { changePurchases, purchases } from './purchases'

/** What was refunded at once never arrives, and must not keep the user from buying it anew. */
const LONGEST_MS = 3_600_000

const stillArriving = () =>
  purchases.value.arriving.filter(
    (before) => Date.now() - before.since < LONGEST_MS && !extendedUntil(before),
  )

/** A membership was obtained for the club, and the account doesn't show it yet: nobody should pay for it again. */
export const isMembershipArriving = (clubId: number): boolean =>
  stillArriving().some((before) => before.clubId === clubId)

export function expectMembership(before: MembershipSnapshot): void {
  const others = stillArriving().filter(({ clubId }) => clubId !== before.clubId)
  changePurchases({ arriving: [...others, { ...before, since: Date.now() }] })
}

/** The same for days that the server gave, which names their end. */
export function expectMembershipUntil(clubId: number, end: string): void {
  const accessUntil = new Date(Date.parse(end) - 1).toISOString()
  expectMembership({ clubId, userId: useAccount().currentUser?.id, accessUntil })
}

const LOOK_MS = 10_000

/** Asks for the account until it shows them all. */
export function followArrivingMemberships(): void {
  pollWhileVisible(() => {
    if (stillArriving().length) refreshMe().catch(() => {})
  }, LOOK_MS)
  // Gone for good: a refund that takes the days back doesn't make them arrive once more.
  watch(
    () => purchases.value.arriving.some(extendedUntil),
    (arrived) => arrived && changePurchases({ arriving: stillArriving() }),
    { immediate: true, flush: 'sync' },
  )
}
