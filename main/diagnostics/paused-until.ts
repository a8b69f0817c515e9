/**
 * Whether something still has to wait. A time further ahead than its longest pause was set before the user put the
 * clock back: kept, it could last for days.
 */
export const isPausedUntil = (time: number, longestPause: number, now = Date.now()): boolean =>
  time > now && time <= now + longestPause
