/*
 * Checks what the user is told after losing a seat in a room or when its network won't stop. The
 * seat state, router and notices are real, while the server's answers are mocked. Each test starts
 * in the lobby with a seat in room 7, takes the seat away, lets time go by with `pass` and
 * compares the texts of the notices. Where the push gives no reason, it comes from the list that
 * `stays` returns.
 */
import type { RecentRoom } from '@vostrala/api/records/rooms'
import type { CurrentUser } from '@vostrala/api/records/session'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { initialOverlayState } from '../../bridge'
import { api } from '../core/api'
import { useAccount } from '../core/data'
import { applyActiveRoomPush, exitingRoom, setActiveRoom, startLeaseWatch } from '../seat'
import { leaseFor, pass, stateOf, useTestNetwork } from '../seat/network.fixture'
import { frameNotice } from '../ui'
import { tellRoomNews } from './room-news'

const ME = 1
const net = useTestNetwork()
const router = createRouter({
  history: createMemoryHistory(),
  routes: [
    { name: 'lobby', path: '/lobby', component: {} },
    { name: 'room', path: '/room/:id', component: {} },
  ],
})
const texts = () => frameNotice.notices.value.map(({ text }) => text)

/** The server's list of the rooms in which the user has been. */
const stays = vi.fn(async (): Promise<Partial<RecentRoom>[]> => [])

beforeEach(async () => {
  // `stays` is called anew for each request, so a test can set its answer after this point.
  vi.spyOn(api, 'playerRoomListRecentRooms').mockImplementation(
    async () => ({ items: await stays(), total: 1, page: 1, page_size: 5 }) as never,
  )
  // Never settles, so no answer about the room plays a part in these tests.
  vi.spyOn(api, 'getRoom').mockImplementation(() => new Promise(() => {}))
  await router.push('/lobby')
  useAccount().currentUser = { id: ME } as CurrentUser
  setActiveRoom({ id: 7, title: '矿洞' })
  for (const stop of [tellRoomNews(router), startLeaseWatch()]) onTestFinished(stop)
  await pass()
})

const revoked = () => applyActiveRoomPush({ type: 'push.net.revoked', room_id: 7 })
const closed = (closed_reason?: string) =>
  applyActiveRoomPush({ type: 'push.room.state', room_id: 7, status: 'closed', closed_reason })
/**
 * Takes the seat away without any push.
 */
const silently = () => (useAccount().currentActiveRoom = null)
const [ten, eleven] = ['2026-01-01T10:00:00Z', '2026-01-01T11:00:00Z']
/**
 * The stay and the room end at the same moment, a gap of 0 ms. That is within the 5000 ms for
 * which the closing is taken to have ended the stay.
 */
const closedAtTen = { id: 7, status: 'closed', closed_at: ten, left_at: ten, host_user_id: 2 }

// Each row holds the way the seat is lost, the server's record of the stay, and the expected
// notices. An empty record says nothing about room 7, so those texts can only come from the push.
// With a closing at eleven and a leave at ten, the gap is an hour, so the user left by themselves
// and hears nothing. The same goes for a host whose leaving closed the room.
test.each<[string, () => unknown, Partial<RecentRoom>, string[]]>([
  ['a kick', revoked, { id: 7, status: 'open', kicked_at: ten }, ['你被移出房间']],
  ['a kick whose push got lost', silently, { id: 7, status: 'open', kicked_at: ten }, ['你被移出房间']],
  ['a dismissal', closed, {}, ['房间已解散']],
  ['one with its reason', () => closed('主机已到期'), {}, ['主机已到期']],
  ['one whose push got lost', silently, closedAtTen, ['房间已解散']],
  ['one that is told as a revocation', revoked, { ...closedAtTen, closed_reason: '已到期' }, ['已到期']],
  ['a leave on another device', silently, { id: 7, status: 'open', left_at: ten }, []],
  ['one before the room closed', silently, { ...closedAtTen, closed_at: eleven }, []],
  ['one that closed the room', silently, { ...closedAtTen, host_user_id: ME }, []],
])('%s says %j', async (_case, lose, stay, said) => {
  // The kick from room 8 comes first in the list and must not be taken for an answer about room 7.
  stays.mockResolvedValue([{ id: 8, kicked_at: ten }, stay])
  lose()
  // Without a push, the loss takes time to be noticed.
  await pass(3_600_000)
  expect(texts()).toEqual(said)
})

test.each([
  ['back', 7],
  ['in the next room', 8],
])(
  'a reason that can not be asked for yet is told later, and is history once the user is %s',
  async (_case, id) => {
    // The first request fails without an answer from the server, so it is tried again after 30
    // seconds.
    stays.mockRejectedValueOnce(new TypeError('offline')).mockResolvedValue([{ id: 7, kicked_at: ten }])
    revoked()
    await pass()
    expect(texts()).toEqual([])
    await pass(30_000)
    expect(texts()).toEqual(['你被移出房间'])
    // Entering either room withdraws the notice.
    setActiveRoom({ id, title: '矿洞' })
    await pass()
    expect(texts()).toEqual([])
  },
)

test('each lost seat has its word, however late, unless the user is back in it', async () => {
  let answer: (rooms: Partial<RecentRoom>[]) => void
  // The requests stay open until `answer` is called, so the three losses wait side by side.
  stays.mockReturnValue(new Promise((resolve) => (answer = resolve)))
  for (const id of [7, 8, 9]) {
    setActiveRoom({ id, title: '矿洞' })
    applyActiveRoomPush({ type: 'push.net.revoked', room_id: id })
    // Lets the watchers run between the losses. Several changes in one tick would reach them as
    // one.
    await pass()
  }
  // The user is back in room 9 before its reason arrives, so only rooms 7 and 8 get a notice.
  setActiveRoom({ id: 9, title: '矿洞' })
  answer!([
    { id: 7, status: 'closed', closed_reason: '已到期' },
    { id: 8, kicked_at: ten },
    { id: 9, status: 'closed', closed_reason: '主机故障' },
  ])
  await pass()
  // Sorted, because the order of the notices doesn't matter here.
  expect(texts().toSorted()).toEqual(['你被移出房间', '已到期'])
})

test("nothing is said of the user's own exit, nor twice on the page of a closed room", async () => {
  exitingRoom.value = true
  closed()
  await pass()
  expect(texts()).toEqual([])
  exitingRoom.value = false
  setActiveRoom({ id: 7, title: '矿洞' })
  // The room's page is in sight and shows the closing itself.
  await router.push('/room/7')
  closed()
  await pass()
  expect(texts()).toEqual([])

  // The room's page can't be read behind a dialog, so the user needs a notice.
  const dialog = document.body.appendChild(document.createElement('dialog'))
  dialog.open = true
  onTestFinished(() => dialog.remove())
  // The last closing ended the seat, so it has to be taken again.
  setActiveRoom({ id: 7, title: '矿洞' })
  closed()
  await pass()
  expect(texts()).toEqual(['房间已解散'])
})

test('a network that does not stop is told outside its room, for as long as it runs', async () => {
  await net.enter(7, leaseFor())
  await router.push('/room/7')
  net.main.stop.mockRejectedValue(new Error('本机组网尚未停止，请重试退出'))
  // The network's stop fails, so leaving may reject; the test is about the notice that follows.
  await net.leave(7).catch(() => {})
  expect(texts()).toEqual([])
  await router.push('/lobby')
  const text = '已退出房间，但本机组网未能停止，请重试退出或重启客户端'
  expect(texts()).toEqual([text])
  frameNotice.runAction(frameNotice.notices.value[0]!.id)
  await pass()
  // The retry called `stop` a second time and failed too, so the notice stays.
  expect([texts(), net.main.stop.mock.calls.length]).toEqual([[text], 2])
  // Once the main process reports the initial state, the network no longer counts as running and
  // the notice goes.
  net.main.states.push(stateOf(7, { ...initialOverlayState }))
  await pass()
  expect(texts()).toEqual([])
})
