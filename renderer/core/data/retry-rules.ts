import { isAbort } from '@vostrala/obs'
import { NoAnswerError } from '../request'

const statusOf = (error: unknown): unknown => (error as { status?: unknown } | null)?.status

/** When the server said that it may be asked again; 0 when it said nothing. */
export function retryAtOf(error: unknown): number {
  const at = (error as { retryAt?: unknown } | null)?.retryAt
  return typeof at === 'number' ? at : 0
}

export function shouldRetry(retries: number, error: unknown): boolean {
  // A user who has waited for a silent server for half a minute is told so, and decides.
  if (retries >= 3 || isAbort(error) || error instanceof NoAnswerError) return false
  const status = statusOf(error)
  // Without a status the network itself failed.
  return typeof status !== 'number' || status === 408 || status === 429 || status >= 500
}

export const retryDelay = (retries: number): number =>
  Math.min(1000 * 2 ** retries, 8000) * (1 + 0.2 * Math.random())

/** The server refuses the content itself, so what was shown before must go too. */
export const isGone = (error: unknown): boolean => statusOf(error) === 403 || statusOf(error) === 404
