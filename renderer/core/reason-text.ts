import { ApiError } from '@vostrala/api/error'
import { diagnosticsVisible } from './diagnostics-mode'
import { failureText, hasChinese } from './failure-text'

/** The server's word on why something has failed, where an answer brings it, and no error. */
export function reasonText(reason: string | undefined, otherwise: string): string {
  if (reason && (diagnosticsVisible.value || hasChinese(reason))) return reason
  if (reason) console.warn('[failure]', reason)
  return otherwise
}

/** What the server says of one field of a form, or of any when none is named; else why the form failed. */
export function fieldFailureText(failure: unknown, otherwise: string, field?: string): string {
  const told = (failure instanceof ApiError && failure.fields) || {}
  const reasons = field ? [told[field]] : Object.values(told)
  const shown = reasons.map((reason) => reasonText(reason, '')).find(Boolean)
  return shown ?? failureText(failure, otherwise)
}
