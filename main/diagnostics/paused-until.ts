/**
 * Whether a pause that ends at `time` still lasts. If it would last longer than `longestPause`, the system clock has
 * been set back in the meantime. Such a pause is ignored, because it could last for days.
 */
export const isPausedUntil = (time: number, longestPause: number, now = Date.now()): boolean =>
  time > now && time <= now + longestPause
