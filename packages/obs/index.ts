export type { Breadcrumb, ExceptionRecord, RendererErrorReport, StackFrame } from './records'
export { collectDebugIds } from './debug-ids'
export { describeErrorEvent, snapshotBrowserEnvironment } from './environment'
export {
  errorToException,
  exceptionChain,
  exceptionChain as exceptionsFromError,
  isAbort,
  readText,
} from './exceptions'
export { createRateLimiter, type RateLimit } from './rate-limit'
export { redactSecrets } from './redact'
export { ErrorReporter, type CaptureOptions, type Transport } from './reporter'
export { safeSerialize } from './serialize'
export { hasRealFile, parseStackFrames, parseStackFrames as parseStack } from './stack'
