/*
 * Turns errors that reach the window into reports, and events that are no failure of the page into
 * mere breadcrumbs. An error event is first converted to a list of exceptions; an empty list means
 * that there is nothing to report. A rejection is converted directly, unless it is an abort. Both
 * paths end in `reportRendererError`, which drops a report while another is being sent.
 */
import { exceptionChain, isAbort, readText, type ExceptionRecord } from '@vostrala/obs'
import { addBreadcrumb, recordFetchBreadcrumbs } from './breadcrumbs'
import { hasSource, reportRendererError } from './report'

/** The `code` of a `DOMException` for a time-out. */
const timeoutErrorCode = 23

/** Watches the whole page for errors that nobody caught. Call it once for each page. */
export function installErrorHooks(): () => void {
  // The returned function doesn't undo this. A second call would wrap `fetch` again, and each
  // request would leave two breadcrumbs.
  recordFetchBreadcrumbs()
  window.addEventListener('error', onError)
  window.addEventListener('unhandledrejection', onRejection)
  return () => {
    window.removeEventListener('error', onError)
    window.removeEventListener('unhandledrejection', onRejection)
  }
}

function onError(event: Event) {
  const exceptions = errorEventToExceptions(event)
  const last = exceptions.at(-1)
  if (!last) return addBreadcrumb('dom.error', event.type, 'warning')
  // A captcha event has none of these fields, so `message` then falls back to the text of the
  // exception.
  const { error, message, filename, lineno, colno } = event as Partial<ErrorEvent>
  const facts = {
    type: event.type,
    source: last.mechanism?.type ?? 'onerror',
    message: message || last.value,
    filename: filename || undefined,
    lineno: lineno || undefined,
    colno: colno || undefined,
  }
  // Has to precede the report, which copies the breadcrumbs when it is built. It also remains as a
  // trace if the report is dropped.
  addBreadcrumb('error.event', JSON.stringify(facts), 'error')
  void reportRendererError(exceptions, 'renderer', error, event)
}

function onRejection(event: PromiseRejectionEvent) {
  const { reason } = event
  if (isAbort(reason)) return addAbortBreadcrumb('promise.abort', reason)
  void reportRendererError(
    exceptionChain(reason, 'onunhandledrejection', false),
    'renderer:promise',
    reason,
    event,
  )
}

export function addAbortBreadcrumb(category: string, abort: unknown) {
  const message = readText(abort, 'message')
  addBreadcrumb(category, message?.trim() ? message : 'AbortError')
}

function errorEventToExceptions(event: Event): ExceptionRecord[] {
  // An element's own "error" event that has bubbled up to the window. Only that of the captcha widget is a failure.
  if (!('error' in event) && !('message' in event) && !('filename' in event)) return captchaFailure(event)

  // With `??`, a thrown `0` or empty text is still taken as the error; only null or undefined
  // gives way to the message.
  const { error, message, filename, lineno, colno } = event as ErrorEvent
  const exceptions = exceptionChain(
    error ?? (message || '浏览器错误事件未提供异常对象或消息'),
    'onerror',
    false,
  )
  const last = exceptions.at(-1)
  if (last && !hasSource(last) && filename && lineno) {
    // Stands in for a stack that names no file. A column of 0 means unknown and is left out.
    const frame = { filename, function: '?', lineno, ...(colno && { colno }), in_app: true }
    last.stacktrace = { frames: [...(last.stacktrace?.frames ?? []), frame] }
  }
  return exceptions
}

/** The captcha widget reports its failures as events of its element. */
function captchaFailure(event: Event): ExceptionRecord[] {
  const detail = (event as CustomEvent<unknown>).detail as
    | { isCap?: unknown; code?: unknown }
    | undefined
    | null
  if (detail?.isCap !== true) return []
  const { code } = detail
  // For example, 23 gives `timeout`, 7 gives `7`, and 1.5 or a missing code gives `unknown`.
  const name =
    code === timeoutErrorCode
      ? 'timeout'
      : typeof code === 'string' || Number.isSafeInteger(code)
        ? String(code)
        : 'unknown'
  return [
    {
      type: 'CaptchaError',
      value: `[${name}] ${exceptionChain(detail)[0]?.value}`,
      mechanism: { type: 'captcha', handled: true, synthetic: true },
    },
  ]
}
