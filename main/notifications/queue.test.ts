import { expect, test } from 'vitest'
import { createNotificationQueue } from './queue'

const message = (conversationId: number, seq: number) => ({
  userId: 1,
  conversationId,
  seq,
  title: '林小满',
  body: `第 ${seq} 条`,
  kind: 'message' as const,
  silent: false,
  avatarUrl: '',
})

test('messages of one conversation gather in one item, and none counts twice', () => {
  const queue = createNotificationQueue()
  for (const seq of [5, 6, 7]) queue.push(message(1, seq), 1000)
  expect(queue.push(message(1, 7), 5000)).toBeNull()
  expect(queue.items()).toMatchObject([{ id: '1', count: 3, body: '第 7 条', expiresAt: 9000 }])
})

test('what was read is not announced any more', () => {
  const queue = createNotificationQueue()
  queue.push(message(1, 5), 0)
  queue.push(message(2, 9), 0)
  queue.read(1, 4)
  expect(queue.items()).toHaveLength(2)
  queue.read(1, 6)
  expect(queue.items()).toMatchObject([{ conversationId: 2 }])
  expect(queue.push(message(1, 6), 0)).toBeNull()
  expect(queue.push(message(1, 7), 0)).toMatchObject({ id: '3', count: 1 })
})

test('a fourth conversation pushes the oldest out', () => {
  const queue = createNotificationQueue()
  for (const conversation of [1, 2, 3, 4]) queue.push(message(conversation, 1), 0)
  expect(queue.items().map(({ conversationId }) => conversationId)).toEqual([4, 3, 2])
})

test('a pause keeps the time that was left; a message in the meantime grants it anew', () => {
  const queue = createNotificationQueue()
  queue.push(message(1, 1), 0)
  queue.pause('1', 3000)
  expect(queue.expire(60_000)).toBe(false)
  queue.resume('1', 60_000)
  expect(queue.find('1')?.expiresAt).toBe(65_000)

  queue.pause('1', 61_000)
  queue.push(message(1, 2), 62_000)
  expect(queue.find('1')).toMatchObject({ expiresAt: null, remainingMs: 8000 })
  queue.resume('1', 70_000)
  expect(queue.expire(77_999)).toBe(false)
  expect(queue.expire(78_000)).toBe(true)
  expect(queue.items()).toEqual([])
})

test('a clock that is put back keeps no item longer than another', () => {
  const queue = createNotificationQueue()
  queue.push(message(1, 1), 3_600_000)
  expect(queue.expire(0)).toBe(true)
  expect(queue.expire(7_999)).toBe(false)
  expect(queue.expire(8_000)).toBe(true)
  expect(queue.items()).toEqual([])
})
