import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createHelperLifecycle } from './lifecycle'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-03-01T10:00:00Z') }))
afterEach(() => vi.useRealTimers())

const refused = { code: 'ECONNREFUSED' }

test('folds what repeats into one event and announces it once', () => {
  const { recordHelperLifecycle, onHelperLifecycle, helperLifecycleHistory } = createHelperLifecycle()
  const listener = vi.fn()
  onHelperLifecycle(listener)
  for (let second = 0; second < 20; second++) {
    recordHelperLifecycle('connect', performance.now(), 'connect_or_handshake_failed', refused)
    vi.advanceTimersByTime(1000)
  }
  recordHelperLifecycle('connect', performance.now(), 'handshake_verified')
  recordHelperLifecycle('connect', performance.now(), 'connect_or_handshake_failed', refused)

  const [folded, ...others] = helperLifecycleHistory()
  expect(folded).toMatchObject({
    count: 20,
    error_code: 'ECONNREFUSED',
    first_at: '2026-03-01T10:00:00.000Z',
    at: '2026-03-01T10:00:19.000Z',
  })
  expect(others.map(({ result }) => result)).toEqual(['handshake_verified', 'connect_or_handshake_failed'])
  expect(listener).toHaveBeenCalledTimes(3)
  vi.advanceTimersByTime(30 * 60_000 + 1)
  expect(helperLifecycleHistory()).toEqual([])
})

test('a storm of stops pushes out no repair', () => {
  const { recordHelperLifecycle, helperLifecycleHistory } = createHelperLifecycle()
  recordHelperLifecycle('repair_started', 0, 'started')
  for (let stop = 0; stop < 40; stop++) recordHelperLifecycle('core_stop', 0, 'confirmed')
  const stages = helperLifecycleHistory().map(({ stage }) => stage)
  expect(stages).toEqual(['repair_started', ...Array.from({ length: 32 }, () => 'core_stop')])
})

test('takes over codes and ids, never text that could name somebody', () => {
  const { recordHelperLifecycle, helperLifecycleHistory } = createHelperLifecycle()
  const detail = {
    message: '/Users/somebody/app',
    status: 7,
    errorDomain: 'has a space',
    errorCode: 4,
    errorChain: [{ domain: 'NSPOSIXErrorDomain', code: 1 }, { domain: '/Users/somebody', code: 2 }, null],
  }
  const operationId = 'C0FFEE00-0000-4000-8000-000000000000'
  recordHelperLifecycle('daemon_register', 0, 'failed', detail, { operationId, errorCode: 'no such thing' })
  expect(helperLifecycleHistory()).toEqual([
    {
      at: expect.any(String),
      elapsed_ms: expect.any(Number),
      stage: 'daemon_register',
      result: 'failed',
      native_error_code: 4,
      native_error_chain: [{ domain: 'NSPOSIXErrorDomain', code: 1 }],
    },
  ])
})
