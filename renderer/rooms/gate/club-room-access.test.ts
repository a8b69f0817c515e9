import { beforeEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { communityApi, roomApi } from '../../core/api/families'
import { notifyResourceChange, useAccount } from '../../core/data'
import { useClubRoomAccess } from '.'
import { becomeStaff, CLUB, inDays, membership, pass, refusal, useTestPage } from './rooms.fixture'

const page = useTestPage()
const events = [1, 2, 3].map((id) => ({ id, title: `${id}`, game: 'blocks' }))
const registrations = ['confirmed', 'pending', 'checked_in'].map((status, at) => ({
  event_id: at + 1,
  status,
}))

beforeEach(() => {
  vi.spyOn(roomApi, 'playerRoomListRoomEvents').mockResolvedValue({ items: events })
  vi.spyOn(communityApi, 'myRegistrations').mockResolvedValue({ items: registrations } as never)
})

async function access(clubId: number | null = CLUB) {
  const result = reactive(page.run(() => useClubRoomAccess(() => clubId)))
  await pass()
  return result
}
const holding = (part: Parameters<typeof membership>[0]) => () => (useAccount().myClubs = [membership(part)])

test.each([
  ['a member', holding({}), false, [1, 2, 3]],
  ['staff without a membership', () => (holding({ club_id: 6 })(), becomeStaff()), false, [1, 2, 3]],
  ['a stranger', holding({ club_id: 6 }), true, [1, 3]],
  ['subscribed without an end', holding({ access_until: null }), true, [1, 3]],
  ['banned', holding({ banned_at: inDays(-1) }), true, []],
])('%s', async (_case, prepare, eventOnly, ids) => {
  prepare()
  const result = await access()
  expect(result).toMatchObject({ eventOnly, canCreateRoom: ids.length > 0, loading: false, error: '' })
  expect(result.roomEvents.map(({ id }) => id)).toEqual(ids)
})

test('without a club nothing is asked and nothing loads', async () => {
  expect(await access(null)).toMatchObject({ eventOnly: false, canCreateRoom: false, loading: false })
  expect(roomApi.playerRoomListRoomEvents).not.toHaveBeenCalled()
})

test('a membership that runs out while the page is open leaves the events only', async () => {
  holding({ access_until: new Date(Date.now() + 1500).toISOString() })()
  const result = await access()
  expect(result.subscribed).toBe(true)
  await pass(2000)
  expect(result).toMatchObject({ subscribed: false, eventOnly: true })
})

test('a failure is told and can be refreshed; changed events are loaded again', async () => {
  const list = vi.mocked(roomApi.playerRoomListRoomEvents).mockRejectedValueOnce(refusal('forbidden', '不行'))
  const result = await access()
  expect(result.error).toBe('不行')
  await result.refresh()
  expect([result.error, result.roomEvents.length]).toEqual(['', 3])
  list.mockResolvedValue({ items: [] })
  notifyResourceChange(['events'])
  await pass()
  expect(result.roomEvents).toEqual([])
})
