import type { RecentRoom } from '@vostrala/api/records/rooms'
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { api } from '../../../core/api'
import { roomApi } from '../../../core/api/families'
import { setActiveRoom } from '../../../seat'
import { aRoom, becomeStaff, CLUB, holdNext, ME, pass, signIn, useTestPage } from '../../gate/rooms.fixture'
import { useRecentRoomsModel } from './recent-rooms-model'
import { canRemoteDismiss, groupByDay, joinState, pagerEntries, rowNote } from './recent-rows'

const page = useTestPage()
const aRow = (part: Partial<RecentRoom> = {}) =>
  ({ ...aRoom(), joined_at: '2026-05-01T20:00', left_at: '2026-05-01T21:00', ...part }) as RecentRoom

const mine = { host_user_id: ME }
test.each([
  [{}, 0, 'join', false, '1 / 4 人在房'],
  [{ ...mine, status: 'closed', closed_at: '2026-05-01T21:05' }, 0, 'hidden', false, '21:05 房间已解散'],
  [{ status: 'closed', closed_reason: '超时' }, 0, 'hidden', false, '超时'],
  [{ rejoin_banned: true, kicked_at: '2026-05-01T21:05' }, 0, 'hidden', false, '你被移出房间'],
  [mine, 7, 'return', false, '1 / 4 人在房'],
  [mine, 8, 'other', true, '1 / 4 人在房'],
  [{ locked: true }, 0, 'locked', false, '1 / 4 人在房'],
  [{ ...mine, locked: true, left_at: undefined }, 0, 'join', false, '1 / 4 人在房'],
  [{ player_count: 4 }, 0, 'full', false, '4 / 4 人在房'],
  [{ player_count: 4, club_id: CLUB }, 0, 'join', false, '4 / 4 人在房'],
])('the row %o while in room %i', (part, active, state, dismissible, note) => {
  becomeStaff()
  if (active) setActiveRoom({ id: active, title: '' })
  const row = aRow(part)
  expect([joinState(row), canRemoteDismiss(row), rowNote(row)]).toEqual([state, dismissible, note])
})

test('neighbouring rows of one day form a group', () => {
  const times = ['05-01T00:05', '04-30T23:59', '04-30T00:00', '04-29T12:00', '05-01T00:01']
  const rows = times.map((time) => aRow({ joined_at: `2026-${time}` }))
  const groups = groupByDay(rows, Date.parse('2026-05-01T00:10'))
  expect(groups.map(({ label, rooms }) => `${label} ×${rooms.length}`)).toEqual([
    '今天 · 2026/5/1 ×1',
    '昨天 · 2026/4/30 ×2',
    '2026/4/29 ×1',
    '今天 · 2026/5/1 ×1',
  ])
})

test.each([
  [4, 7, '1 2 3 4 5 6 7'],
  [4, 8, '1 … 3 4 5 … 8'],
  [1, 10, '1 2 … 10'],
  [10, 10, '1 … 9 10'],
])('page %i of %i offers %s', (at, count, entries) => expect(pagerEntries(at, count).join(' ')).toBe(entries))

async function open(query = '') {
  const list = vi.spyOn(api, 'playerRoomListRecentRooms')
  list.mockResolvedValue({ items: [aRow()], total: 12, page: 1, page_size: 5 })
  await page.router.push(`/lobby/recent${query}`)
  const model = reactive(page.run(useRecentRoomsModel))
  await pass()
  return { model, list }
}

test.each([
  ['0', 1],
  ['2.5', 1],
  ['two', 1],
  ['2', 2],
  ['5000000', 3],
])('?page=%s ends at page %i', async (asked, shown) => {
  const { model } = await open(`?page=${asked}&from=here`)
  expect([model.page, page.router.currentRoute.value.query.from]).toEqual([shown, 'here'])
})

test('at midnight today becomes yesterday', async () => {
  vi.setSystemTime('2026-05-01T23:50')
  const { model } = await open()
  expect(model.groups[0]!.label).toBe('今天 · 2026/5/1')
  await pass(20 * 60_000)
  expect(model.groups[0]!.label).toBe('昨天 · 2026/5/1')
})

test('each visit shows the stay that has just ended', async () => {
  await open()
  page.close()
  expect((await open()).list).toHaveBeenCalledTimes(2)
})

test('a copy shows for two seconds after the last, and nothing of it reaches the next account', async () => {
  const copyText = vi.fn(async () => {})
  vi.stubGlobal('vostrala', { app: { copyText } })
  const { model } = await open('?page=2')
  for (const wait of [1500, 1999]) {
    await model.copyRoom(aRow())
    await pass(wait)
  }
  expect(model.copiedRoom).toBe(7)
  await pass(1)
  copyText.mockRejectedValueOnce(new Error('busy'))
  await model.copyRoom(aRow())
  expect([model.copiedRoom, model.copyError]).toEqual([0, '复制房号失败，请重试'])

  const late = holdNext(copyText)
  void model.copyRoom(aRow())
  signIn({ id: 2 })
  await pass()
  late.reject(new Error('busy'))
  await pass()
  expect([model.copyError, model.page]).toEqual(['', 1])
})

test('a dismissal that fails reaches its dialog; one that succeeds reloads the page', async () => {
  const { model, list } = await open()
  vi.spyOn(roomApi, 'playerRoomDismissRoom').mockRejectedValueOnce(new Error('不行')).mockResolvedValue()
  await expect(model.remoteDismiss(aRow())).rejects.toThrow('不行')
  await model.remoteDismiss(aRow())
  expect(list).toHaveBeenCalledTimes(2)
})
