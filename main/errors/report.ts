import type { Breadcrumb, ExceptionRecord } from '@vostrala/obs'

/** One failure on its way to the error service, from this process or from a page. */
export interface MainErrorReport {
  error?: unknown
  /** Stand in for `error` when only its texts are known. */
  message?: string
  stack?: string
  exceptions?: ExceptionRecord[]
  level?: string
  mechanism?: string
  where?: string
  handled?: boolean
  debugIds?: Record<string, string>
  breadcrumbs?: Breadcrumb[]
  url?: string
  userAgent?: string
  extra?: Record<string, unknown>
}
