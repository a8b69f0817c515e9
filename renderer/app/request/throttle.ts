import type { ApiError } from '@vostrala/api/error'

const LIMIT = 128
const refusals = new Map<string, ApiError>()

/** The refusal that still holds for this call, so that it fails without a request. */
export function throttled(key: string): ApiError | undefined {
  const refusal = refusals.get(key)
  if (refusal && refusal.retryAt > Date.now()) return refusal
  refusals.delete(key)
}

export function rememberThrottle(key: string, refusal: ApiError): void {
  if (refusal.retryAt <= Date.now()) return
  const oldest = refusals.keys().next()
  if (refusals.size >= LIMIT && !oldest.done) refusals.delete(oldest.value)
  refusals.set(key, refusal)
}

export const clearThrottle = () => refusals.clear()
