import type { ExceptionRecord } from './records'
import { safeSerialize } from './serialize'
import { parseStackFrames } from './stack'

export function readText(value: unknown, key: string): string | undefined {
  const text = readMember(value, key)
  return typeof text === 'string' ? text : undefined
}

function readMember(value: unknown, key: string): unknown {
  try {
    return (value as Record<string, unknown>)[key]
  } catch {
    return undefined
  }
}

/** Whether a value is an error. `instanceof` alone isn't enough: it is false for errors from other frames. */
function isErrorLike(value: unknown): boolean {
  if ((typeof value !== 'object' && typeof value !== 'function') || value === null) return false
  if (readText(value, 'message') === undefined) return false
  return readText(value, 'stack') !== undefined || value instanceof Error
}

/** Whether an error only says that work was cancelled. That is no failure. */
export const isAbort = (value: unknown) =>
  (typeof value === 'object' || typeof value === 'function') && readText(value, 'name') === 'AbortError'

export function errorToException(value: unknown): ExceptionRecord {
  if (typeof value === 'string') return { type: 'Error', value }
  if (!isErrorLike(value)) return { type: 'NonError', value: describe(value) }
  const stack = readText(value, 'stack')
  const frames = parseStackFrames(stack)
  return {
    type: readText(value, 'name') || 'Error',
    value: readText(value, 'message') ?? '',
    ...(stack !== undefined && { raw_stack: stack }),
    ...(frames.length > 0 && { stacktrace: { frames } }),
  }
}

function describe(value: unknown): string {
  if (value === undefined) return 'undefined'
  try {
    return JSON.stringify(safeSerialize(value))
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/** Returns one record for each cause and for the value itself: the deepest cause first, the value last. */
export function exceptionChain(value: unknown, mechanism = 'generic', handled = true): ExceptionRecord[] {
  const seen = new Set<unknown>()
  let current = value
  while (current !== undefined && current !== null && !seen.has(current)) {
    seen.add(current)
    const cause = isErrorLike(current) ? readMember(current, 'cause') : undefined
    current = isErrorLike(cause) || typeof cause === 'string' ? cause : undefined
  }
  const records = [...seen].reverse().map(errorToException)
  const last = records.pop() ?? errorToException(value)
  last.mechanism = { type: mechanism, handled, ...(!isErrorLike(value) && { synthetic: true }) }
  return [...records, last]
}
