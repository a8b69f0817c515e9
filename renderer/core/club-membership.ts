import type { ClubMembership } from '@vostrala/api/records/session'

/** `joined`: in the club, but never a paying member. */
type MembershipState = 'banned' | 'active' | 'expired' | 'joined' | 'non-member'

/** Whether the entry of `myClubs` lets the user into rooms. Wider than `active`: it doesn't ask for `subscribed`. */
export const isMembershipUsable = (entry: ClubMembership | undefined, now = Date.now()): boolean =>
  !!entry?.access_until && !entry.banned_at && Date.parse(entry.access_until) > now

/** The user's standing in a club as its page shows it; `entry` is the club's in `myClubs`, if there is one. */
export function membershipState(entry: ClubMembership | undefined, now = Date.now()): MembershipState {
  if (!entry) return 'non-member'
  if (entry.banned_at) return 'banned'
  if (!entry.access_until) return 'joined'
  return entry.subscribed && isMembershipUsable(entry, now) ? 'active' : 'expired'
}
