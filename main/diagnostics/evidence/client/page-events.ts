import type { RendererDiagnosticEvent } from '../../../../bridge'
import { isRecord, isText } from '../../../ipc/read'
import { systemClock } from '../../../system/clock'

const WINDOW_MS = 1000
const MAX_IN_WINDOW = 20
const ROUTES = ['login', 'lease', 'heartbeat', 'quality', 'room', 'other'] as const
const OUTCOMES = ['response', 'aborted', 'network_error'] as const
const STATES = ['connecting', 'open', 'ready', 'closed', 'retry', 'error', 'manual_close'] as const

const capped = (value: unknown, most: number) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.min(value, most) : null
const member = <T extends string>(list: readonly T[], value: unknown): T | undefined =>
  list.find((item) => item === value)

/** Returns an event with nothing but known words and bounded numbers, or null if the event isn't valid. */
export function sanitizeDiagnosticEvent(
  event: unknown,
): { kind: RendererDiagnosticEvent['kind']; fields: Record<string, unknown> } | null {
  if (!isRecord(event)) return null
  const route = member(ROUTES, event.route)
  if (event.kind === 'http' && route) {
    const isRequestId = isText(event.request_id) && /^[0-9a-f]{24,32}$/.test(event.request_id)
    return {
      kind: 'http',
      fields: {
        request_id: isRequestId ? event.request_id : null,
        route,
        status: capped(event.status, 599),
        elapsed_ms: capped(event.elapsed_ms, 600_000),
        outcome: member(OUTCOMES, event.outcome) ?? 'unknown',
      },
    }
  }
  const state = member(STATES, event.state)
  if (event.kind !== 'ws' || !state) return null
  return {
    kind: 'ws',
    fields: {
      state,
      code: capped(event.code, 4999),
      retry: capped(event.retry, 1000),
      delay_ms: capped(event.delay_ms, 600_000),
    },
  }
}

/** Limits the events of each page. A faulty page may send thousands a second, which would fill the whole history. */
export function createSenderLimit() {
  const { now } = systemClock
  const windows = new Map<number, { since: number; count: number }>()
  return {
    admits(sender: number): boolean {
      const window = windows.get(sender)
      if (window && now() - window.since < WINDOW_MS) {
        window.count += 1
        return window.count <= MAX_IN_WINDOW
      }
      // Nothing tells when a page closes. All counts whose second is over are removed here, or they would pile up.
      for (const [id, { since }] of windows) if (now() - since >= WINDOW_MS) windows.delete(id)
      windows.set(sender, { since: now(), count: 1 })
      return true
    },
  }
}
