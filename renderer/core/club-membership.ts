import type { ClubMembership } from '@vostrala/api/records/session'

/** 'joined' means that the user is in the club, but was never a paying member. */
type MembershipState = 'banned' | 'active' | 'expired' | 'joined' | 'non-member'

/** Whether an entry of `myClubs` lets the user into rooms. Unlike 'active', this doesn't require `subscribed`. */
export const isMembershipUsable = (entry: ClubMembership | undefined, now = Date.now()): boolean =>
  !!entry?.access_until && !entry.banned_at && Date.parse(entry.access_until) > now

/** Returns the user's membership as the club's page shows it. `entry` is the club's entry in `myClubs`, if any. */
export function membershipState(entry: ClubMembership | undefined, now = Date.now()): MembershipState {
  if (!entry) return 'non-member'
  if (entry.banned_at) return 'banned'
  if (!entry.access_until) return 'joined'
  return entry.subscribed && isMembershipUsable(entry, now) ? 'active' : 'expired'
}
