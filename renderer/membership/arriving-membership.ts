import { extendedUntil } from './membership-snapshot'
import { isRecent, purchases } from './purchases'

/** What was refunded at once never arrives, and must not keep the user from buying it anew. */
const LONGEST_MS = 15 * 60_000

export const stillArriving = () =>
  purchases.value.arriving.filter((before) => isRecent(before.since, LONGEST_MS) && !extendedUntil(before))

/** A membership was obtained for the club, and the account doesn't show it yet: nobody should pay for it again. */
export const isMembershipArriving = (clubId: number): boolean =>
  stillArriving().some((before) => before.clubId === clubId)
