import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createShutdown } from './shutdown'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

function shutdownWith(release: (limit: number) => Promise<unknown>) {
  const order: string[] = []
  const note = (name: string) => () => void order.push(name)
  const say = (name: string) => async () => void order.push(name)
  const shutdown = createShutdown({
    platform: 'win32',
    markQuitting: note('quitting'),
    flush: [
      () => {
        throw new Error('disk full')
      },
      note('preferences'),
    ],
    release: [release, say('seat')],
    endOnlineSession: say('online session'),
  })
  return { shutdown, order }
}

test('saves first, says goodbye last, and only once however often it is asked', async () => {
  const { shutdown, order } = shutdownWith(async () => {})
  await Promise.all([shutdown.run(), shutdown.run()])
  expect(order).toEqual(['quitting', 'preferences', 'seat', 'online session'])
  expect(shutdown.isDone()).toBe(true)
})

test('a network that never comes down does not keep the client open', async () => {
  const { shutdown, order } = shutdownWith(() => new Promise(() => {}))
  const gone = shutdown.run()
  await vi.advanceTimersByTimeAsync(1999)
  expect(order).not.toContain('online session')
  await vi.advanceTimersByTimeAsync(1)
  await gone
  expect(order.at(-1)).toBe('online session')
})
