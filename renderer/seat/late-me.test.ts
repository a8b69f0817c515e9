import { expect, test, vi } from 'vitest'
import { useAccount } from '../core/data'
import { refreshMe } from '../core/session'
import { clearActiveRoom, setActiveRoom } from './active-room'

const apiRequest = vi.hoisted(() => vi.fn())
vi.mock('../core/request', async (original) => ({
  ...(await original<object>()),
  apiRequest,
  getClientOnlineId: () => 'online',
}))

const room = { id: 7, title: '七号' }

test.each([
  ['a join', null, () => setActiveRoom(room), null, room],
  ['a leave', room, () => clearActiveRoom(7), room, null],
  ['the leave of a cancelled entry', null, () => clearActiveRoom(7), room, null],
])('a /me asked before %s does not undo it, and is asked again', async (_case, before, act, stale, after) => {
  const account = useAccount()
  account.currentActiveRoom = before
  let between: unknown
  apiRequest.mockReset()
  apiRequest.mockImplementationOnce(async () => {
    act()
    return { user: { id: 1 }, active_room: stale }
  })
  apiRequest.mockImplementationOnce(async () => {
    between = account.currentActiveRoom
    return { user: { id: 1 }, active_room: { id: 9, title: '九号' } }
  })
  await refreshMe()
  expect([between, account.currentActiveRoom?.id]).toEqual([after, 9])
})
