/*
 * Plays the search for missed rooms against a fake list of rooms and a connection flag that the
 * tests switch by hand. `connect` fills the list, breaks and restores the connection, and returns
 * the ids of all rooms shown so far in the test. A fresh watcher runs in each test and ends with
 * it.
 */
import type { RoomSummary } from '@vostrala/api/records/rooms'
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Ref } from 'vue'
import { featureFlags, resetAccountData, useAccount } from '../core/data'
import { socketReady } from '../core/socket'
import { gatheringOpened } from './gathering-start'
import { tellMissedGatherings } from './missed-gatherings'

const { rooms, shown } = vi.hoisted(() => ({
  rooms: [] as Partial<RoomSummary>[],
  shown: [] as number[],
}))
vi.mock('../core/api/rooms', async (original) => ({
  ...(await original<object>()),
  listRooms: async ({ club_id }: { club_id: number }) => ({
    items: rooms.filter((room) => room.club_id === club_id),
  }),
}))
vi.mock('../core/socket', async (original) => ({
  ...(await original<object>()),
  socketReady: (await import('vue')).ref(false),
}))
vi.mock('./router', () => ({ appRouter: {} }))
// Both ways of showing a room write to the same list, so the tests don't depend on which of them
// is used.
vi.mock('./unasked', () => {
  const show = (_router: object, { params }: { params: { id: number } }) => shown.push(params.id)
  return { visitUnasked: show, offerPage: show }
})

const connected = socketReady as Ref<boolean>
const ME = 1
const created_at = new Date().toISOString()
const waiting = { id: 7, club_id: 2, event_id: null, host_user_id: ME, created_at }

beforeEach(() => {
  resetAccountData()
  shown.length = 0
  connected.value = false
  featureFlags.club_gatherings = true
  // The room belongs to the second club. It is found only if the lists of all the clubs are
  // searched.
  Object.assign(useAccount(), { currentUser: { id: ME }, myClubs: [{ club_id: 3 }, { club_id: 2 }] })
  onTestFinished(tellMissedGatherings())
})

/**
 * The watcher must see `false` before `true`, because it only runs when its value changes. Without
 * the first flush, a second `connect` in the same test would go unnoticed.
 */
async function connect(...found: Partial<RoomSummary>[]) {
  rooms.splice(0, Infinity, ...found)
  connected.value = false
  await flushPromises()
  connected.value = true
  await flushPromises()
  return shown
}

test('the host hears once of a room that has opened while they were cut off', async () => {
  expect(await connect(waiting)).toEqual([7])
  expect(await connect(waiting)).toEqual([7])
  // Here the push arrives before the search. Room 8 may still appear only once.
  gatheringOpened(8)
  expect(await connect({ ...waiting, id: 8 })).toEqual([7, 8])
})

// Each case changes or adds one field of a room that would be announced, so that a single
// condition has to reject it.
test.each([
  ['of somebody else', { host_user_id: 9 }],
  ['that they have entered', { host_entered_at: '2026-01-01T10:00:00Z' }],
  ['of a match', { event_id: 4 }],
  ['from long ago', { created_at: '2026-01-01T10:00:00Z' }],
])('nothing is said of a room %s', async (_case, part) => {
  expect(await connect({ ...waiting, ...part })).toEqual([])
})
