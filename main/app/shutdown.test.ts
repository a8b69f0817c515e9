import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sayGoodbye } from './shutdown'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const after = (ms: number) => () => new Promise((resolve) => setTimeout(resolve, ms))

function shutdownWith(
  release: (limit: number) => Promise<unknown>,
  { platform = 'win32' as NodeJS.Platform, isSystemWaiting = false } = {},
) {
  const order: string[] = []
  const start = Date.now()
  const note = (name: string) => void order.push(`${name} at ${Date.now() - start}`)
  const gone = sayGoodbye({
    platform,
    isSystemWaiting,
    withdraw: () => note('quitting'),
    flush: () => note('flush'),
    releaseSeat: async () => note('seat'),
    release: [release],
    async reportExit(limit) {
      note(`exit report within ${limit}`)
      await after(100)()
    },
    endOnlineSession: async () => note('end of session'),
  })
  return { gone, order, note }
}

test.each([
  ['takes a while', after(500), 500],
  ['fails', () => Promise.reject(new Error('no helper')), 0],
  ['never comes down', () => new Promise(() => {}), 3000],
])('saves first and says goodbye last when the network %s', async (_case, release, released) => {
  const { gone, order } = shutdownWith(release)
  await vi.runAllTimersAsync()
  await gone
  expect(order).toEqual([
    'quitting at 0',
    'flush at 0',
    'seat at 0',
    `exit report within 2000 at ${released}`,
    `end of session at ${released + 100}`,
  ])
})

test('a system that goes down has the goodbye said while the network is still stopping', async () => {
  const { gone, order, note } = shutdownWith(after(500), { isSystemWaiting: true })
  void gone.then(() => note('gone'))
  await vi.runAllTimersAsync()
  expect(order.slice(2)).toEqual([
    'seat at 0',
    'exit report within 2000 at 0',
    'end of session at 100',
    'gone at 500',
  ])
})

test.each([
  ['win32', 2000],
  ['darwin', 3000],
] as const)('on %s the network has %i ms to come down', (platform, limit) => {
  const release = vi.fn(async () => {})
  shutdownWith(release, { platform })
  expect(release).toHaveBeenCalledWith(limit)
})
