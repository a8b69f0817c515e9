import type { ApiError } from '@vostrala/api/error'

const LIMIT = 128
const throttleMap = new Map<string, { refusal: ApiError; since: number }>()

/** Returns the refusal that still applies to this request, if any. The request then fails without being sent. */
export function throttled(key: string): ApiError | undefined {
  const held = throttleMap.get(key)
  const now = Date.now()
  // A refusal from before the system clock was set back is dropped, because it would block requests for too long.
  if (held && held.since <= now && held.refusal.retryAt > now) return held.refusal
  throttleMap.delete(key)
}

export function rememberThrottle(key: string, refusal: ApiError): void {
  if (refusal.retryAt <= Date.now()) return
  const oldest = throttleMap.keys().next()
  if (throttleMap.size >= LIMIT && !oldest.done) throttleMap.delete(oldest.value)
  throttleMap.set(key, { refusal, since: Date.now() })
}

export const clearThrottle = () => throttleMap.clear()
