import { ApiError } from '@vostrala/api/error'

/**
 * The server said no. After any other failure it may have done the work, and only its reply was lost. Where money is
 * spent that holds for its internal errors too, which `isOutcomeUnknown` takes for a no.
 */
export const isRefusal = (failure: unknown): boolean =>
  failure instanceof ApiError && failure.status >= 400 && failure.status < 500
