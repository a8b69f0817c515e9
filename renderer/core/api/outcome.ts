import { ApiError } from '@vostrala/api/error'
import { accountSignal } from '../data'
import { ConnectionError, inTime, NoAnswerError } from '../request'
import { SocketError } from '../socket'

/** How long a server may still be at work on a request whose answer got lost. */
const STILL_AT_WORK_MS = 3000
/** The limit for one look at the server. It is short, because the user has already waited for the change. */
const LOOK_MS = 5000

/**
 * Whether it is unknown if the server has carried out a request: no answer came, or a gateway answered in its place.
 * After a refusal, or an answer that names a time for the next try, the server has done nothing.
 */
export function isOutcomeUnknown(error: unknown): boolean {
  if (error instanceof ApiError) return [502, 503, 504].includes(error.status) && error.retryAt === 0
  if (error instanceof SocketError) return ['request_timeout', 'disconnected'].includes(error.code)
  return error instanceof NoAnswerError || error instanceof ConnectionError
}

/**
 * Whether the server has refused a request. After any other failure, it may have done the work. Use this where money is
 * spent, because `isOutcomeUnknown` counts an internal error of the server as a refusal.
 */
export const isRefusal = (failure: unknown): failure is ApiError =>
  failure instanceof ApiError && failure.status >= 400 && failure.status < 500

/** Looks for the effect of a change. Null means that the change wasn't made, or that the server couldn't be asked. */
export const lookForEffect = <T>(look: () => Promise<T | null | undefined>): Promise<T | null> =>
  inTime(look(), LOOK_MS).then(
    (found) => found ?? null,
    () => null,
  )

/** Looks for the effect of a change whose outcome is unknown: at once and, if there is none, again a little later. */
export async function findEffect<T>(look: () => Promise<T | null | undefined>): Promise<T | null> {
  const found = await lookForEffect(look)
  if (found) return found
  await new Promise((resolve) => setTimeout(resolve, STILL_AT_WORK_MS))
  return lookForEffect(look)
}

/**
 * Reloads the page's data after a change whose outcome is unknown: at once, and again a little later, because the
 * server may still be at work. Resolves after the first reload.
 */
export async function showTruth(look: () => Promise<unknown>): Promise<void> {
  const account = accountSignal()
  const once = () => look().catch(() => {})
  await once()
  setTimeout(() => account.aborted || void once(), STILL_AT_WORK_MS)
}
