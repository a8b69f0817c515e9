import { ApiError } from '@vostrala/api/error'
import { diagnosticsVisible } from './diagnostics-mode'
import { failureText, hasChinese } from './failure-text'

/** Returns the server's reason for a failure, where the reason comes in an answer and not as an error. */
export function reasonText(reason: string | undefined, otherwise: string): string {
  if (reason && (diagnosticsVisible.value || hasChinese(reason))) return reason
  if (reason) console.warn('[failure]', reason)
  return otherwise
}

/** Returns what the server says about one field of a form (by default, about any), else why the form failed. */
export function fieldFailureText(failure: unknown, otherwise: string, field?: string): string {
  const told = (failure instanceof ApiError && failure.fields) || {}
  const reasons = field ? [told[field]] : Object.values(told)
  const shown = reasons.map((reason) => reasonText(reason, '')).find(Boolean)
  return shown ?? failureText(failure, otherwise)
}
