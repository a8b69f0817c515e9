import { ApiError } from '@vostrala/api/error'
import { accountSignal } from '../data'
import { ConnectionError, inTime, NoAnswerError } from '../request'
import { SocketError } from '../socket'

/** How long a server may still be at work on a request whose answer got lost. */
const STILL_AT_WORK_MS = 3000
/** The user has waited for the change already. */
const LOOK_MS = 5000

/**
 * Whether nobody knows if the server has done what it was asked: no answer came, or one that a gateway gave in its
 * place. A refusal, or a server that says when to come back, did nothing.
 */
export function isOutcomeUnknown(error: unknown): boolean {
  if (error instanceof ApiError) return [502, 503, 504].includes(error.status) && error.retryAt === 0
  if (error instanceof SocketError) return ['request_timeout', 'disconnected'].includes(error.code)
  return error instanceof NoAnswerError || error instanceof ConnectionError
}

/**
 * The server said no. After any other failure it may have done the work, and only its reply was lost. Where money is
 * spent that holds for its internal errors too, which `isOutcomeUnknown` takes for a no.
 */
export const isRefusal = (failure: unknown): failure is ApiError =>
  failure instanceof ApiError && failure.status >= 400 && failure.status < 500

/** What a change has left on the server. Nothing means that it hasn't happened, or that the server can't be asked. */
export const lookForEffect = <T>(look: () => Promise<T | null | undefined>): Promise<T | null> =>
  inTime(look(), LOOK_MS).then(
    (found) => found ?? null,
    () => null,
  )

/** For a change whose outcome stayed unknown: looks at once, and a little later again. */
export async function findEffect<T>(look: () => Promise<T | null | undefined>): Promise<T | null> {
  const found = await lookForEffect(look)
  if (found) return found
  await new Promise((resolve) => setTimeout(resolve, STILL_AT_WORK_MS))
  return lookForEffect(look)
}

/**
 * Brings the page to what the server has after an outcome stayed unknown: at once, and a little later again, since the
 * server may do it yet. Settles with the first look.
 */
export async function showTruth(look: () => Promise<unknown>): Promise<void> {
  const account = accountSignal()
  const once = () => look().catch(() => {})
  await once()
  setTimeout(() => account.aborted || void once(), STILL_AT_WORK_MS)
}
