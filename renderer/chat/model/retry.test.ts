import { ApiError } from '@vostrala/api/error'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { guardedFetch, NoAnswerError } from '../../core/request/epoch'
import { SocketError } from '../../core/socket'
import { isRetryableError, retryWithBackoff } from './retry'

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
})
afterEach(() => vi.useRealTimers())

test.each([
  ['a busy server', () => new ApiError(500), [0, 1100, 3300, 7700]],
  ['one that says when to come back', () => new ApiError(503, {}, '5'), [0, 5000, 10_000, 15_000]],
  ['a closed socket', () => new SocketError('disconnected', ''), [0, 1100, 3300, 7700]],
  ['a silent server', () => new NoAnswerError(), [0]],
  ['a refusal', () => new ApiError(404, { error: { code: 'offline' } }), [0]],
  ['a refusal over the socket', () => new SocketError('forbidden', ''), [0]],
  ['an abort', () => new DOMException('', 'AbortError'), [0]],
])('attempts against %s', async (_case, failure, times) => {
  const asked: number[] = []
  const outcome = retryWithBackoff(async () => {
    asked.push(Date.now())
    throw failure()
  }, new AbortController().signal).catch((error: Error) => error.name)
  await vi.runAllTimersAsync()
  expect([asked, await outcome]).toEqual([times, failure().name])
})

test.each([
  ['a wait', () => Promise.reject(new ApiError(500)), 500],
  ['an attempt that succeeds', async () => 'late', 5],
])('an abort during %s ends with its reason', async (_case, operation, abortAt) => {
  const controller = new AbortController()
  const attempt = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 10)).then(operation))
  const outcome = retryWithBackoff(attempt, controller.signal).catch((reason) => reason)
  setTimeout(() => controller.abort('left'), abortAt)
  await vi.advanceTimersByTimeAsync(500)
  expect([await outcome, attempt.mock.calls.length]).toEqual(['left', 1])
})

test('an unreachable server is retried, in the form in which the request layer reports it', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  expect(isRetryableError(await guardedFetch('https://nowhere.test').catch((error) => error))).toBe(true)
})
