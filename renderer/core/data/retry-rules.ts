import { isAbort } from '@vostrala/obs'
import { NoAnswerError } from '../request'

const statusOf = (error: unknown): unknown => (error as { status?: unknown } | null)?.status

/** The time from which the server allows another request, in ms. 0 if the server named none. */
export function retryAtOf(error: unknown): number {
  const at = (error as { retryAt?: unknown } | null)?.retryAt
  return typeof at === 'number' ? at : 0
}

export function shouldRetry(retries: number, error: unknown): boolean {
  // After half a minute without an answer, the user is told and decides whether to try again.
  if (retries >= 3 || isAbort(error) || error instanceof NoAnswerError) return false
  const status = statusOf(error)
  // An error without a status means that the network itself failed.
  return typeof status !== 'number' || status === 408 || status === 429 || status >= 500
}

export const retryDelay = (retries: number): number =>
  Math.min(1000 * 2 ** retries, 8000) * (1 + 0.2 * Math.random())

/** Whether the server refuses the content itself. Data that was shown before must then disappear too. */
export const isGone = (error: unknown): boolean => statusOf(error) === 403 || statusOf(error) === 404
