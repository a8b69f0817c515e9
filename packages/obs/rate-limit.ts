export interface RateLimit {
  /** How many events may be sent within `windowMs`. */
  max: number
  windowMs: number
  /** Events with the same key are sent only once within this time. */
  dedupeMs: number
}

const rememberedKeys = 200

/** Returns a function that says whether the event with this key may be sent. Refused events don't count. */
export function createRateLimiter(limit: RateLimit, clock: () => number): (key: string) => boolean {
  const acceptedAt = new Map<string, number>()
  let windowStart = clock()
  let count = 0

  return (key) => {
    const now = clock()
    if (now - windowStart > limit.windowMs) {
      windowStart = now
      count = 0
    }
    const last = acceptedAt.get(key)
    if (count >= limit.max || (last !== undefined && now - last < limit.dedupeMs)) return false
    // `delete` comes first so that the key moves to the end of the map. The map's first key is then always the oldest.
    acceptedAt.delete(key)
    acceptedAt.set(key, now)
    if (acceptedAt.size > rememberedKeys) acceptedAt.delete(acceptedAt.keys().next().value!)
    count++
    return true
  }
}
