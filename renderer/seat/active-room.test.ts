import type { Push } from '@vostrala/ws-protocol'
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { installDataLayer, resetAccountData, useAccount } from '../core/data'
import { cachedRef, fetchResource } from '../core/resources'
import { applyActiveRoomPush, clearActiveRoom, onActiveRoomRevoked, refreshActiveRoom } from './active-room'

const refreshMe = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('../core/session', async (original) => ({ ...(await original<object>()), refreshMe }))
const getRoom = vi.hoisted(() => vi.fn())
vi.mock('../core/api/rooms', async (original) => ({ ...(await original<object>()), getRoom }))

installDataLayer(createApp({}))

const revoked = vi.fn()
const seat = { id: 7, title: '旧名' }
beforeEach(() => {
  resetAccountData()
  revoked.mockReset()
  onActiveRoomRevoked(revoked)
  useAccount().currentActiveRoom = seat
})

test.each<[string, Push<'push.net.revoked' | 'push.room.state'>, object | null, number[][]]>([
  ['a revoked seat', { type: 'push.net.revoked', room_id: 7 }, null, [[7]]],
  ['a closed room', { type: 'push.room.state', room_id: 7, status: 'closed' }, null, [[7]]],
  ['a new title', { type: 'push.room.state', room_id: 7, title: '新名' }, { id: 7, title: '新名' }, []],
  ['another room', { type: 'push.room.state', room_id: 8, status: 'closed' }, seat, []],
])('%s', (_case, push, room, calls) => {
  applyActiveRoomPush(push)
  expect(useAccount().currentActiveRoom).toEqual(room)
  expect(revoked.mock.calls).toEqual(calls)
})

test('after an error the server decides whether the seat is gone', async () => {
  refreshMe.mockRejectedValueOnce(new Error('offline'))
  await refreshActiveRoom(7)
  await refreshActiveRoom(7)
  expect(revoked).not.toHaveBeenCalled()
  refreshMe.mockImplementationOnce(async () => clearActiveRoom(7))
  await refreshActiveRoom(7)
  expect(revoked.mock.calls).toEqual([[7]])
})

test('a listener that was replaced takes nobody else away', () => {
  const unregister = onActiveRoomRevoked(() => {})
  onActiveRoomRevoked(revoked)
  unregister()
  applyActiveRoomPush({ type: 'push.net.revoked', room_id: 7 })
  expect(revoked).toHaveBeenCalledOnce()
})

test.each([
  ['a push', () => applyActiveRoomPush({ type: 'push.net.revoked', room_id: 7 })],
  [
    'an error',
    () => {
      refreshMe.mockImplementationOnce(async () => clearActiveRoom(7))
      return refreshActiveRoom(7)
    },
  ],
])('the cached room shows no seat after %s told that it is gone', async (_case, lose) => {
  getRoom.mockResolvedValue({ notice: '' })
  for (const id of [7, 8]) await fetchResource('room-detail', [id])
  const cached = (id: number) => cachedRef('room-detail', [id]).value
  getRoom.mockResolvedValue({})
  await lose()
  await expect.poll(() => cached(7)).toEqual({})
  expect(cached(8)).toEqual({ notice: '' })
})

test('a seat that went with its account is not revoked for the next one', async () => {
  refreshMe.mockImplementationOnce(async () => resetAccountData())
  await refreshActiveRoom(7)
  expect(revoked).not.toHaveBeenCalled()
})
