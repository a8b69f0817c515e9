import type { ApiError } from '@vostrala/api/error'

const LIMIT = 128
const throttleMap = new Map<string, ApiError>()

/** The refusal that still holds for this call, so that it fails without a request. */
export function throttled(key: string): ApiError | undefined {
  const refusal = throttleMap.get(key)
  if (refusal && refusal.retryAt > Date.now()) return refusal
  throttleMap.delete(key)
}

export function rememberThrottle(key: string, refusal: ApiError): void {
  if (refusal.retryAt <= Date.now()) return
  const oldest = throttleMap.keys().next()
  if (throttleMap.size >= LIMIT && !oldest.done) throttleMap.delete(oldest.value)
  throttleMap.set(key, refusal)
}

export const clearThrottle = () => throttleMap.clear()
