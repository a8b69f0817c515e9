import { shallowReactive, watch } from 'vue'
import { accountState } from '../core/data'
import { refreshMe } from '../core/session'
import { pollWhileVisible } from '../ui'
import { extendedUntil, type MembershipSnapshot } from './membership-snapshot'

/** By club: the memberships that were obtained, as they stand in the account until it shows that. */
const arriving = accountState(() => shallowReactive(new Map<number, MembershipSnapshot>()))

/** A membership was obtained for the club, and the account doesn't show it yet: nobody should pay for it again. */
export function isMembershipArriving(clubId: number): boolean {
  const before = arriving.value.get(clubId)
  return before !== undefined && !extendedUntil(before)
}

export const expectMembership = (before: MembershipSnapshot): void =>
  void arriving.value.set(before.clubId, before)

const LOOK_MS = 10_000

/** Asks for the account until it shows them all. */
export function followArrivingMemberships(): void {
  pollWhileVisible(() => {
    if (arriving.value.size) refreshMe().catch(() => {})
  }, LOOK_MS)
  // Gone for good: a refund that takes the days back doesn't make them arrive once more.
  watch(
    () => [...arriving.value.values()].filter(extendedUntil),
    (arrived) => arrived.forEach(({ clubId }) => arriving.value.delete(clubId)),
    { immediate: true, flush: 'sync' },
  )
}
