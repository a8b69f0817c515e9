/*
 * Picks fixed group keys for synthetic page errors. Only the last exception of a report counts,
 * and one with a stack trace gets no key here.
 */
import type { MainErrorReport } from './report'

const resizeObserverLoop = 'ResizeObserver loop completed with undelivered notifications.'

const captchaCode = /^\[([a-z\d_]+)\] /
const knownCodes = [
  'timeout',
  'network_error',
  'invalid_expires',
  'solve_failed',
  'challenge_parse_error',
  'redeem_failed',
]
const stepCode = /^(?:challenge|redeem)_(?:http_[1-5]\d\d|(?:headers|body|budget)_timeout)$/

/** Returns the error service's group for a common failure of pages. Undefined: the service groups it by its text. */
export function errorFingerprint(report: MainErrorReport): string[] | undefined {
  const last = report.exceptions?.at(-1)
  if (report.where !== 'renderer' || !last?.mechanism?.synthetic || last.stacktrace) return undefined
  if (last.mechanism.type === 'onerror' && last.value === resizeObserverLoop) {
    return ['vsl-client-resize-observer-loop']
  }
  if (last.type === 'CaptchaError' && last.mechanism.type === 'captcha') {
    // `[timeout] ...` gives `timeout`. A value without a bracketed code, or with one that isn't
    // listed, ends up in `other`, so odd texts can't open new groups.
    const code = captchaCode.exec(last.value)?.[1] ?? ''
    return ['vsl-client-captcha', knownCodes.includes(code) || stepCode.test(code) ? code : 'other']
  }
  return undefined
}
