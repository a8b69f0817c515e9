import { extendedUntil } from './membership-snapshot'
import { isRecent, purchases } from './purchases'

/** A purchase that was refunded at once never arrives. After this time, the user can buy it again. */
const LONGEST_MS = 15 * 60_000

export const stillArriving = () =>
  purchases.value.arriving.filter((before) => isRecent(before.since, LONGEST_MS) && !extendedUntil(before))

/** Whether the user has got a membership in this club that the account doesn't show yet. They must not pay again. */
export const isMembershipArriving = (clubId: number): boolean =>
  stillArriving().some((before) => before.clubId === clubId)
