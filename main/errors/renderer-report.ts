/*
 * Rebuilds a page's payload of unknown shape field by field, so that only known keys with the
 * expected type reach the report. The readers for exceptions, frames and breadcrumbs return null
 * for an item they can't use, and their callers drop just that item, so one bad entry doesn't cost
 * the whole report.
 */
import { safeSerialize, type Breadcrumb, type ExceptionRecord, type StackFrame } from '@vostrala/obs'
import { isRecord, isText } from '../ipc/read'
import type { MainErrorReport } from './report'

const optionalText = (value: unknown) => (isText(value) ? value : undefined)
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** Returns the well-formed parts of a page's report, or null if neither an exception nor a message is left. */
export function sanitizeRendererReport(payload: unknown): MainErrorReport | null {
  if (!isRecord(payload)) return null
  // `?? []` turns null into an empty array, which `flatMap` flattens away; a record is kept as one
  // element.
  const exceptions = list(payload.exceptions).flatMap((item) => sanitizeRendererException(item) ?? [])
  const message = optionalText(payload.message)
  if (exceptions.length === 0 && message === undefined) return null
  return {
    exceptions,
    message,
    stack: optionalText(payload.stack),
    url: optionalText(payload.url),
    userAgent: optionalText(payload.userAgent),
    where: optionalText(payload.where) ?? 'renderer',
    mechanism: optionalText(payload.mechanism) ?? 'renderer',
    handled: typeof payload.handled === 'boolean' ? payload.handled : undefined,
    debugIds: isRecord(payload.debugIds) ? readDebugIds(payload.debugIds) : undefined,
    breadcrumbs: list(payload.breadcrumbs).flatMap((item) => readBreadcrumb(item) ?? []),
    extra: isRecord(payload.extra) ? (safeSerialize(payload.extra) as Record<string, unknown>) : undefined,
  }
}

function readDebugIds(ids: Record<string, unknown>): Record<string, string> {
  // The pattern takes 32 to 36 hex digits or dashes, so a UUID passes with or without its dashes.
  // Other entries are dropped one by one.
  const isDebugId = (entry: [string, unknown]): entry is [string, string] =>
    isText(entry[1]) && /^[\da-f-]{32,36}$/i.test(entry[1])
  return Object.fromEntries(Object.entries(ids).filter(isDebugId))
}

function sanitizeRendererException(item: unknown): ExceptionRecord | null {
  if (!isRecord(item) || !isText(item.type) || !isText(item.value)) return null
  const stacktrace = isRecord(item.stacktrace) ? item.stacktrace : {}
  const frames = list(stacktrace.frames).flatMap((frame) => readFrame(frame) ?? [])
  const mechanism = isRecord(item.mechanism) ? item.mechanism : {}
  // Optional keys are spread in only when they hold something. An exception whose frames were all
  // dropped has no `stacktrace` at all, which is what `errorFingerprint` checks.
  return {
    type: item.type,
    value: item.value,
    ...(isText(item.raw_stack) && { raw_stack: item.raw_stack }),
    ...(frames.length > 0 && { stacktrace: { frames } }),
    ...(isText(mechanism.type) && {
      mechanism: {
        type: mechanism.type,
        handled: mechanism.handled !== false,
        ...(mechanism.synthetic === true && { synthetic: true }),
      },
    }),
  }
}

function readFrame(frame: unknown): StackFrame | null {
  if (!isRecord(frame) || !isText(frame.filename)) return null
  // Only an explicit false marks a frame as outside the app; a missing `in_app` counts as true.
  return {
    filename: frame.filename,
    function: optionalText(frame.function) ?? '?',
    ...(Number.isFinite(frame.lineno) && { lineno: frame.lineno as number }),
    ...(Number.isFinite(frame.colno) && { colno: frame.colno as number }),
    in_app: frame.in_app !== false,
  }
}

function readBreadcrumb(item: unknown): Breadcrumb | null {
  if (!isRecord(item) || !isText(item.message)) return null
  // Timestamps are in seconds, so the fallback divides the milliseconds of `Date.now()` by 1000.
  return {
    timestamp: Number.isFinite(item.timestamp) ? (item.timestamp as number) : Date.now() / 1000,
    category: optionalText(item.category) ?? 'renderer',
    level: optionalText(item.level) ?? 'info',
    message: item.message,
  }
}
