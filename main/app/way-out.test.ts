import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWayOut } from './way-out'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const link = ['vostrala://open']

function leaving() {
  const goodbye = vi.fn(() => new Promise<void>((resolve) => setTimeout(resolve, 1000)))
  const quit = vi.fn()
  return { wayOut: createWayOut({ goodbye, quit }), goodbye, quit }
}

test.each([
  [['quit'], 1, null],
  [['quit', 'link', 'start'], 1, link],
  [['quit', 'link', 'query'], 1, null],
  [['shutdown', 'quit', 'link'], 1, null],
  [['query'], 16, []],
  [['query', 'link'], 1, link],
  [['query', 'quit'], 1, null],
  [['update', 'restart'], 1, []],
  [['update', 'quit'], 121, []],
] as const)('after %j the client quits at second %i, and is followed by %j', async (events, second, next) => {
  const { wayOut, goodbye, quit } = leaving()
  for (const event of events) {
    if (event === 'link' || event === 'start') wayOut.deferStart(event === 'link' ? link : [])
    else if (event === 'update') void wayOut.leaveForUpdate()
    else wayOut.leave(event)
  }
  await vi.advanceTimersByTimeAsync(second * 1000 - 1)
  expect(quit).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(10)
  expect([goodbye.mock.calls.length, quit.mock.calls.length, wayOut.successor()]).toEqual([1, 1, next])
})

test.each([
  ['starts the next client itself', false],
  ['does not start while the system goes down', true],
])('the installer %s', async (_case, isSystemLeaving) => {
  const { wayOut } = leaving()
  const mayInstall = wayOut.leaveForUpdate()
  wayOut.deferStart(link)
  if (isSystemLeaving) wayOut.leave('query')
  await vi.advanceTimersByTimeAsync(1000)
  expect([await mayInstall, wayOut.successor()]).toEqual([!isSystemLeaving, null])
})

test.each([
  ['quit', false],
  ['query', true],
  ['shutdown', true],
] as const)('at a %s the goodbye is told whether the system waits for it', (reason, isWaiting) => {
  const { wayOut, goodbye } = leaving()
  wayOut.leave(reason)
  expect(goodbye).toHaveBeenCalledWith(isWaiting)
})
