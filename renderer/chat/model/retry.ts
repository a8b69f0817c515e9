import { sleepUntil } from '../../core/data/waits'
import { NoAnswerError } from '../../core/request'

const ATTEMPTS = 4
const passingCodes: unknown[] = [
  'request_timeout',
  'upstream_timeout',
  'upstream_error',
  'offline',
  'disconnected',
  'rate_limited',
  'too_many_requests',
  'internal_error',
  'service_unavailable',
  'cache_unavailable',
]

export function isRetryableError(error: unknown): boolean {
  if (!(error instanceof Error) || error.name === 'AbortError') return false
  const { status, code } = error as { status?: unknown; code?: unknown }
  if (typeof status === 'number') return status === 408 || status === 429 || status >= 500
  // If `fetch` fails, the request layer throws an error with a text for users. The original `TypeError` is its `cause`.
  const unreachable = error instanceof TypeError || error.cause instanceof TypeError
  return unreachable || error instanceof NoAnswerError || passingCodes.includes(code)
}

/** Tries up to four times, after 1, 2 and 4 s or when the server allows it. An aborted `signal` always throws. */
export async function retryWithBackoff<T>(operation: () => Promise<T>, signal: AbortSignal): Promise<T> {
  for (let attempt = 0; ; attempt += 1) {
    signal.throwIfAborted()
    try {
      const result = await operation()
      signal.throwIfAborted()
      return result
    } catch (error) {
      signal.throwIfAborted()
      // A `NoAnswerError` isn't retried: the user has already waited for half a minute, and may not want to wait again.
      if (!isRetryableError(error) || error instanceof NoAnswerError || attempt === ATTEMPTS - 1) throw error
      const { retryAt } = error as { retryAt?: unknown }
      const backedOff = Date.now() + 1000 * 2 ** attempt * (1 + Math.random() * 0.2)
      await sleepUntil(Math.max(backedOff, typeof retryAt === 'number' ? retryAt : 0), signal)
    }
  }
}
