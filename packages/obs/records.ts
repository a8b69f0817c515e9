export interface StackFrame {
  filename: string
  function: string
  lineno?: number
  colno?: number
  in_app: boolean
}

interface ExceptionMechanism {
  type: string
  handled: boolean
  /** Present only when the reported value was not error-like. */
  synthetic?: true
}

export interface ExceptionRecord {
  type: string
  value: string
  raw_stack?: string
  /** Outermost caller first, the throwing frame last. */
  stacktrace?: { frames: StackFrame[] }
  /** Only in the last record of a list, which describes the reported value itself. */
  mechanism?: ExceptionMechanism
}

export interface Breadcrumb {
  /** Seconds since the epoch, with fraction. */
  timestamp: number
  category: string
  level: string
  message: string
}

/** The report that the page's error reporter sends to the main process. */
export interface RendererErrorReport {
  exceptions: ExceptionRecord[]
  where: string
  mechanism?: string
  handled?: boolean
  /** The debug ids of the script files, by the file's address. */
  debugIds: Record<string, string>
  breadcrumbs: Breadcrumb[]
  url: string
  userAgent?: string
  extra: Record<string, unknown>
  message: string
  stack?: string
}
