export interface RateLimit {
  /** Events in one window. */
  max: number
  windowMs: number
  /** The same key passes once in this time. */
  dedupeMs: number
}

const rememberedKeys = 200

/** Says of each event, by its key, whether it may be sent. A refused event leaves no trace. */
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
    // Taken out first, so that the map stays in the order of acceptance and its first key is the oldest.
    acceptedAt.delete(key)
    acceptedAt.set(key, now)
    if (acceptedAt.size > rememberedKeys) acceptedAt.delete(acceptedAt.keys().next().value!)
    count++
    return true
  }
}
