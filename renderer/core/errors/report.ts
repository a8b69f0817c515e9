import {
  collectDebugIds,
  describeErrorEvent,
  exceptionChain,
  hasRealFile,
  readText,
  safeSerialize,
  snapshotBrowserEnvironment,
  type ExceptionRecord,
  type RendererErrorReport,
} from '@vostrala/obs'
import { bridge } from '../bridge'
import { currentBreadcrumbs } from './breadcrumbs'
import { scriptInventory } from './scripts'

let reporting = false

/** Reports an error that the calling code has caught and handled. */
export function captureException(error: unknown, where: string) {
  void reportRendererError(exceptionChain(error, 'manual', true), where, error)
}

/**
 * Hands one report to the main process. Errors that occur while a report is being sent are dropped, because a broken
 * page throws the same error many times.
 */
export async function reportRendererError(
  exceptions: ExceptionRecord[],
  where: string,
  error: unknown,
  event?: Event,
) {
  if (reporting) return
  reporting = true
  try {
    const report = buildReport(exceptions, where, error)
    const { extra } = report
    try {
      const raw = {
        raw_error: safeSerialize(error),
        ...(event && { raw_error_event: describeErrorEvent(event) }),
      }
      await bridge().app.reportError({ ...report, extra: { ...raw, ...extra } })
    } catch {
      // An error with too deeply nested data can't be passed on. The report is then sent without `raw`.
      await bridge().app.reportError(report)
    }
  } catch {
    // This report is lost: a failure to send it can't be reported either.
  } finally {
    reporting = false
  }
}

function buildReport(exceptions: ExceptionRecord[], where: string, error: unknown): RendererErrorReport {
  const last = exceptions.at(-1)
  const environment = snapshotBrowserEnvironment()
  const isTraced = exceptions.length > 0 && exceptions.every(hasSource)
  return {
    exceptions,
    where,
    mechanism: last?.mechanism?.type,
    handled: last?.mechanism?.handled,
    debugIds: collectDebugIds(),
    breadcrumbs: currentBreadcrumbs(),
    url: window.location.href,
    userAgent: readText(environment.navigator, 'userAgent'),
    extra: {
      browser_environment: safeSerialize(environment),
      ...(!isTraced && scriptInventory()),
    },
    message: last ? `${last.type}: ${last.value}` : '未知错误',
    stack: readText(error, 'stack'),
  }
}

export const hasSource = (exception: ExceptionRecord) =>
  exception.stacktrace?.frames.some(hasRealFile) ?? false
