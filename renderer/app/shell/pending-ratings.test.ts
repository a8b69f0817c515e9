import type { PendingRating } from '@vostrala/api/records/rooms'
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, reactive, ref, type EffectScope } from 'vue'
import { usePendingRatings } from './pending-ratings'
import { loadRatingSkips } from './rating-skips'

const route = reactive({ name: 'lobby' })
vi.mock('vue-router', () => ({ useRoute: () => route }))
const activeRoom = ref<{ id: number } | null>(null)
vi.mock('../../seat/active-room', () => ({ useActiveRoom: () => ({ activeRoom }) }))
const currentUser = ref<{ id: number } | null>(null)
vi.mock('../../core/session', async (original) => ({
  ...(await original<object>()),
  useSession: () => ({ currentUser }),
}))
const listPendingRatings = vi.hoisted(() => vi.fn())
vi.mock('../../core/api/ratings', () => ({ listPendingRatings }))

const NOW = Date.parse('2026-05-01T20:00:00Z')
const MINUTE = 60_000
const stay = (room_id: number, minutesAgo = 1) =>
  ({ room_id, left_at: new Date(NOW - minutesAgo * MINUTE).toISOString() }) as PendingRating

let scope: EffectScope
let prompt: ReturnType<typeof usePendingRatings>
const asked = () => prompt.asked.value?.room_id

async function start(...stays: PendingRating[]) {
  listPendingRatings.mockResolvedValue(stays)
  prompt = scope.run(usePendingRatings)!
  await flushPromises()
}

beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] })
  localStorage.clear()
  listPendingRatings.mockReset()
  route.name = 'lobby'
  activeRoom.value = null
  currentUser.value = { id: 7 }
  scope = effectScope()
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

test('after a start every fresh stay is asked about, one after the other', async () => {
  await start(stay(1, 61), { ...stay(2), left_at: '?' }, stay(3, 59), stay(4))
  expect(asked()).toBe(3)
  prompt.done()
  expect(asked()).toBe(4)
  prompt.done()
  expect(asked()).toBeUndefined()
})

test('whoever skips one isn’t asked about any of them for a day', async () => {
  await start(stay(1), stay(2))
  prompt.skip()
  expect(asked()).toBeUndefined()
  expect(loadRatingSkips(7, NOW + 24 * 60 * MINUTE - 1)).toEqual({ 1: NOW, 2: NOW })
  expect(loadRatingSkips(7, NOW + 24 * 60 * MINUTE)).toEqual({})
  await start(stay(1), stay(2), stay(3))
  expect(asked()).toBe(3)
})

test.each(['{', 'null', '[]', '{"1":"soon"}'])('stored skips like %s count as none', (stored) => {
  localStorage.setItem('vsl.rating-prompt.skipped.7', stored)
  expect(loadRatingSkips(7, NOW)).toEqual({})
})

test('in a room nothing is asked; afterwards only about that room', async () => {
  await start(stay(1))
  expect(asked()).toBe(1)
  activeRoom.value = { id: 2 }
  route.name = 'room'
  await flushPromises()
  expect(asked()).toBeUndefined()

  listPendingRatings.mockResolvedValue([stay(1), stay(2)])
  activeRoom.value = null
  await flushPromises()
  expect(asked()).toBeUndefined()
  route.name = 'lobby'
  await flushPromises()
  expect(asked()).toBe(2)
  prompt.done()
  expect(asked()).toBeUndefined()
})

test('looking at a room without joining it asks for nothing', async () => {
  await start()
  route.name = 'room'
  await flushPromises()
  route.name = 'lobby'
  await flushPromises()
  expect(listPendingRatings).toHaveBeenCalledTimes(1)
})

test('an answer for the user before is dropped', async () => {
  let answerLate = (_stays: PendingRating[]) => {}
  listPendingRatings.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)))
  prompt = scope.run(usePendingRatings)!
  await flushPromises()
  currentUser.value = null
  await flushPromises()
  answerLate([stay(1)])
  await flushPromises()
  expect(asked()).toBeUndefined()
})
