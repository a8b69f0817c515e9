import type { Breadcrumb, ExceptionRecord } from '@vostrala/obs'

/** One failure in this process or in a page, to be reported to the error service. */
export interface MainErrorReport {
  error?: unknown
  /** `message` and `stack` replace `error` if only its texts are known. */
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
