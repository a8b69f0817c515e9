import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createReplaySender } from './replay-sender'

beforeEach(() => void vi.useFakeTimers({ now: 1_700_000_000_000 }))
afterEach(() => void vi.useRealTimers())

function setUp() {
  const bodies: string[] = []
  const sender = createReplaySender('site', (body) => void bodies.push(body))
  const payloads = () =>
    bodies.map((body) => JSON.parse(body).payload as { events: any[]; timestamp: number })
  return { sender, bodies, payloads }
}

test('events wait for a flush, a hundredth event or a snapshot; timestamps only rise', () => {
  const { sender, payloads } = setUp()
  sender.add({ type: 3 })
  sender.add({ type: 2 }, true)
  for (let index = 0; index < 101; index++) sender.add({ type: 3 })
  vi.setSystemTime(1_700_000_001_000)
  sender.flush()
  sender.flush()
  expect(payloads().map(({ events, timestamp }) => [events.length, timestamp - 1_700_000_000])).toEqual([
    [1, 0],
    [1, 1],
    [100, 2],
    [1, 3],
  ])
})

test('no body is larger than the collector takes, and an event that is comes back whole', () => {
  const { sender, bodies, payloads } = setUp()
  // Both texts become longer in a request: quotes are escaped again, and a Chinese character takes three bytes.
  const large = { type: 2, timestamp: 5, data: '"房间😀'.repeat(150_000) }
  for (let index = 0; index < 5; index++) sender.add({ type: 3, data: '房'.repeat(55_000) })
  sender.add(large, true)

  expect(Math.max(...bodies.map((body) => new TextEncoder().encode(body).length))).toBeLessThanOrEqual(
    500_000,
  )
  const [first, second, ...rest] = payloads()
  expect([first!.events.length, second!.events.length]).toEqual([3, 2])
  const fragments = rest.map(({ events }) => events[0])
  expect(fragments.map(({ data }) => [data.index, data.total])).toEqual(
    fragments.map((_, index) => [index, fragments.length]),
  )
  expect(fragments.every(({ timestamp }) => timestamp === 5)).toBe(true)
  expect(JSON.parse(fragments.map(({ data }) => data.value).join(''))).toEqual(large)
  expect(new Set(payloads().map(({ timestamp }) => timestamp)).size).toBe(bodies.length)
})
