import { useAccount } from '../core/data'
import { myMembership } from './my-membership'

/** A membership as the page knew it before a purchase, to tell afterwards whether the purchase has arrived. */
export interface MembershipSnapshot {
  clubId: number
  userId?: number
  accessUntil?: string | null
}

export const takeSnapshot = (clubId: number): MembershipSnapshot => ({
  clubId,
  userId: useAccount().currentUser?.id,
  accessUntil: myMembership(clubId)?.access_until,
})

/** Returns the new end of the membership, or undefined if the account still shows the old one. */
export function extendedUntil(before: MembershipSnapshot): string | undefined {
  const now = takeSnapshot(before.clubId)
  if (now.userId !== before.userId || !now.accessUntil) return
  if (!before.accessUntil || Date.parse(now.accessUntil) > Date.parse(before.accessUntil))
    return now.accessUntil
}
