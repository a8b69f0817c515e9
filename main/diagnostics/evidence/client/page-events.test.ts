import { expect, onTestFinished, test, vi } from 'vitest'
import { createSenderLimit, sanitizeDiagnosticEvent } from './page-events'

test.each([
  [
    'a request',
    {
      kind: 'http',
      route: 'lease',
      request_id: 'a'.repeat(32),
      status: 700,
      elapsed_ms: -1,
      outcome: 'x',
      url: '/secret',
    },
    {
      kind: 'http',
      fields: {
        request_id: 'a'.repeat(32),
        route: 'lease',
        status: 599,
        elapsed_ms: null,
        outcome: 'unknown',
      },
    },
  ],
  [
    'the socket',
    { kind: 'ws', state: 'retry', code: 1006, retry: 3, delay_ms: Infinity },
    { kind: 'ws', fields: { state: 'retry', code: 1006, retry: 3, delay_ms: null } },
  ],
  ['an unknown route', { kind: 'http', route: '/me' }, null],
  ['an unknown state', { kind: 'ws', state: 'dreaming' }, null],
  ['no record', 'http', null],
])('%s', (_case, event, expected) => expect(sanitizeDiagnosticEvent(event)).toEqual(expected))

test('twenty events a second from each page, also after the clock was set back', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const limit = createSenderLimit()
  const burst = Array.from({ length: 25 }, () => limit.admits(1))
  expect(burst.filter(Boolean)).toHaveLength(20)
  expect(limit.admits(2)).toBe(true)
  vi.setSystemTime(Date.now() - 3_600_000)
  vi.advanceTimersByTime(1000)
  expect(limit.admits(1)).toBe(true)
})
