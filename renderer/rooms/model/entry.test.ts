import type { RoomDetail, SettleResult } from '@vostrala/api/records/rooms'
import { describe, expect, test, vi } from 'vitest'
import { initialOverlayState, type OverlayState } from '../../../bridge'
import { useAccount } from '../../core/data'
import { NoAnswerError } from '../../core/request'
import { cachedRef } from '../../core/resources'
import { refreshMe } from '../../core/session'
import {
  applyActiveRoomPush,
  clearCancelledJoin,
  exitingRoom,
  isSeatedHere,
  lostSeat,
  setActiveRoom,
} from '../../seat'
import { leaseFor, switchAccount } from '../../seat/network.fixture'
import { roomOnboardingContext } from '../../teaching'
import {
  membershipPrompt,
  passwordPrompt,
  resolveMembershipPrompt,
  resolvePasswordPrompt,
  resolveStaffConfirmPrompt,
  staffConfirmPrompt,
} from '../gate'
import { holdNext, hostedRoom, pass, refusal, seatedRoom, useRoomStage, visitedRoom } from './room.fixture'

vi.mock('../../voice', () => import('./neighbours.fixture'))
vi.mock('../../chat', () => import('./neighbours.fixture'))
vi.mock('../../core/session', async (actual) => ({ ...(await actual<object>()), refreshMe: vi.fn() }))

const stage = useRoomStage()
const leases = () => stage.network.server.lease
const main = () => stage.network.main

/** Seats the user and answers the gate's question, as a dialog of the gate does. */
function seatByGate(resolve: (room: RoomDetail) => void) {
  const room = seatedRoom()
  stage.server.rooms.set(7, room)
  setActiveRoom(room)
  resolve(room)
  return pass()
}

describe('entering', () => {
  test('a visitor is led through join, lease and network, with the progress on show', async () => {
    const [joining, lease] = [holdNext<RoomDetail>(stage.server.join), holdNext(leases())]
    await stage.open(visitedRoom())
    expect(stage.model).toMatchObject({ loading: false, busy: true, blockingEntry: true, progressStage: 0 })
    stage.server.rooms.set(7, seatedRoom())
    joining.resolve(seatedRoom())
    await pass()
    expect(stage.model).toMatchObject({ hasSeat: true, activeRoom: { id: 7 }, progressStage: 1 })
    expect(stage.model.phaseLabel).toBe('正在准备网络')
    lease.resolve(leaseFor())
    await pass()
    expect(stage.model).toMatchObject({ progressStage: 2, connected: false })
    await stage.tell()
    expect(stage.model).toMatchObject({ connected: true, busy: false, blockingEntry: false })
  })

  test('a seat needs no join, a host is known as one to the network, and a running network is left alone', async () => {
    await stage.enter(hostedRoom())
    await stage.go('/lobby')
    await stage.go('/room/7')
    expect(stage.server.join).not.toHaveBeenCalled()
    expect(main().want.mock.calls).toMatchObject([[{ isHost: true }]])
  })

  test.each([
    ['is closed', { status: 'closed' }],
    ['has a password', { has_password: true }],
    ['wants other points', { points_join_error: '需要 10 积分' }],
  ])('nobody is joined to a room that %s', async (_case, fields) => {
    await stage.open(visitedRoom(fields))
    expect(stage.server.join).not.toHaveBeenCalled()
    expect(stage.model).toMatchObject({ loading: false, busy: false, error: '' })
    expect(passwordPrompt.value).toBeNull()
  })

  test("a look at another room changes nothing about the user's own", async () => {
    await stage.enter(seatedRoom())
    stage.machine.overlay.setQualityAnchor.mockClear()
    await stage.open(visitedRoom({ id: 8 }))
    await stage.model.connect()
    expect(stage.toast()).toBe('你仍在「矿洞」，请先返回并退出')
    expect(stage.model).toMatchObject({ phaseLabel: '尚未进入房间', state: { virtualIp: null } })
    expect(stage.server.join).not.toHaveBeenCalled()
    expect(stage.machine.overlay.setQualityAnchor).not.toHaveBeenCalled()
  })

  test('the password is asked first, and its join is the only one', async () => {
    await stage.open(visitedRoom({ has_password: true }))
    void stage.model.connect()
    await seatByGate(resolvePasswordPrompt)
    expect(stage.server.join).not.toHaveBeenCalled()
    expect(main().want).toHaveBeenCalledOnce()
  })

  test.each([
    ['club_staff_confirmation_required', staffConfirmPrompt, resolveStaffConfirmPrompt],
    ['membership_required', membershipPrompt, resolveMembershipPrompt],
  ])(
    '%s opens a question instead of an error, and the entry goes on after it',
    async (code, prompt, resolve) => {
      stage.server.join.mockRejectedValueOnce(refusal(403, '先确认', code))
      await stage.open(visitedRoom())
      expect(prompt.value).toMatchObject({ room: { id: 7 } })
      expect(stage.model).toMatchObject({ blockingEntry: false, error: '' })
      await seatByGate(resolve)
      expect(stage.server.join).toHaveBeenCalledOnce()
      expect(main().want).toHaveBeenCalledOnce()
    },
  )

  test.each([
    [7, true],
    [8, false],
  ])('after a join without an answer, a seat in room %i counts as taken here: %s', async (id, isHere) => {
    const joining = holdNext<RoomDetail>(stage.server.join)
    await stage.open(visitedRoom())
    if (!isHere) setActiveRoom({ id, title: '' })
    joining.reject(new NoAnswerError())
    await pass()
    useAccount().currentActiveRoom = { id, title: '' }
    expect(isSeatedHere.value).toBe(true)
  })

  test('a room that arrives after its page has gone is not entered, and the page kept its id to the end', async () => {
    const answer = holdNext<RoomDetail>(stage.server.get)
    await stage.open(visitedRoom())
    await stage.go('/lobby')
    answer.resolve(visitedRoom())
    await pass()
    expect(stage.server.join).not.toHaveBeenCalled()
    expect(stage.model.roomId).toBe(7)
  })

  test('a page that finds an entry running shows its progress, and stops when that fails', async () => {
    const lease = holdNext(leases())
    await stage.open(seatedRoom())
    // The new page also requests the room. This request is still pending when the entry ends.
    stage.server.get.mockReturnValue(new Promise(() => {}))
    await stage.go('/lobby')
    vi.setSystemTime(Date.now() + 60_000)
    await stage.go('/room/7')
    expect(stage.model.blockingEntry).toBe(true)
    lease.reject(refusal(503))
    await pass()
    expect(stage.model.blockingEntry).toBe(false)
  })

  test('a load that fails says so, and the next one starts clean', async () => {
    stage.server.get.mockRejectedValueOnce(refusal(500, '服务暂时不可用'))
    await stage.open(seatedRoom())
    expect(stage.model).toMatchObject({ loading: false, room: null, error: '服务暂时不可用' })
    void stage.model.load()
    expect(stage.model).toMatchObject({ loading: true, error: '' })
    await pass()
    expect(stage.model.room?.title).toBe('矿洞')
  })

  test('a room that nobody connects to stays on its page, and leaves the cache half an hour after it', async () => {
    await stage.open(visitedRoom({ has_password: true }))
    await pass(31 * 60_000)
    expect(stage.model.room).toMatchObject({ id: 7 })
    await stage.go('/lobby')
    await pass(31 * 60_000)
    expect(cachedRef('room-detail', [7]).value).toBeNull()
  })

  test('a room that closes takes its network and seat with it', async () => {
    await stage.enter(seatedRoom())
    stage.model.room = seatedRoom({ status: 'closed', closed_reason: '超时' })
    await pass(10_000)
    // The window's frame tells the user about `lostSeat`, because a dialog may cover the page.
    expect(lostSeat.value).toEqual({ roomId: 7, closedReason: '超时' })
    expect(stage.model).toMatchObject({ activeRoom: null, connected: false })
    expect(leases()).toHaveBeenCalledOnce()
  })
})

test('the room tour knows the room for as long as the user sits in it', async () => {
  await stage.enter(seatedRoom())
  expect(roomOnboardingContext.value).toEqual({ roomId: 7, memberIds: [2, 1], canLaunch: true })
  await stage.go('/lobby')
  expect(roomOnboardingContext.value).not.toBeNull()
  await stage.open(visitedRoom({ has_password: true }))
  expect(roomOnboardingContext.value).toBeNull()
})

describe('without a network', () => {
  test('a failed entry says why, until the seat has brought the network back', async () => {
    leases().mockRejectedValueOnce(refusal(503, '服务暂时不可用'))
    await stage.open(seatedRoom())
    expect(stage.toast()).toBe('服务暂时不可用')
    await stage.tell()
    expect(stage.toast()).toBeUndefined()
  })

  test('a lease for a room that is gone asks who the user is instead of trying again', async () => {
    leases().mockRejectedValue(refusal(403))
    await stage.open(seatedRoom())
    await pass(120_000)
    expect(refreshMe).toHaveBeenCalledOnce()
    expect(leases()).toHaveBeenCalledOnce()
  })

  test('somebody who was removed stays out until they ask again', async () => {
    await stage.enter(seatedRoom())
    stage.server.rooms.set(7, visitedRoom())
    applyActiveRoomPush({ type: 'push.net.revoked', room_id: 7 })
    await stage.network.leave(7)
    await stage.model.load()
    await pass(60_000)
    expect(stage.server.join).not.toHaveBeenCalled()
    void stage.model.connect()
    await pass()
    expect(stage.server.join).toHaveBeenCalledOnce()
  })
})

describe('leaving', () => {
  async function exit() {
    stage.model.openRoomAction('exit')
    void stage.model.exitRoom()
    await pass()
  }

  test.each([
    [59, null, '/lobby', '/lobby'],
    [60, null, '/room/7', '/lobby'],
    [0, 3, '/clubs?club=3', '/clubs?club=3'],
  ])('with %i experience, club %s', async (exp, club_id, first, last) => {
    await stage.enter(seatedRoom({ club_id }))
    stage.server.leave.mockResolvedValueOnce({ settled: true, exp } as SettleResult)
    await exit()
    expect(stage.path()).toBe(first)
    expect(stage.model).toMatchObject({ roomAction: null, activeRoom: null, roomActionBusy: false })
    if (stage.model.settle) stage.model.finishExit()
    await pass()
    expect(stage.path()).toBe(last)
  })

  test('who cancels an entry goes at once; the seat is given back when its join has been answered', async () => {
    const joining = holdNext<RoomDetail>(stage.server.join)
    await stage.open(visitedRoom())
    await exit()
    expect([stage.path(), stage.server.leave.mock.calls]).toEqual(['/lobby', []])
    joining.resolve(seatedRoom())
    await pass()
    expect(stage.server.leave).toHaveBeenCalledOnce()
    expect(stage.model).toMatchObject({ activeRoom: null, roomActionBusy: false })
    expect(leases()).not.toHaveBeenCalled()
  })

  test('a network that would not stop is tried again without the server, and the settlement is not lost', async () => {
    await stage.enter(seatedRoom())
    stage.server.leave.mockResolvedValueOnce({ settled: true, exp: 120 } as SettleResult)
    main().stop.mockRejectedValueOnce(new Error('停不下来'))
    await exit()
    expect(stage.model).toMatchObject({
      roomAction: 'exit',
      roomActionError: '已退出房间，但本机组网未能停止，请重试退出或重启客户端',
    })
    await exit()
    expect(stage.server.leave).toHaveBeenCalledOnce()
    expect(stage.model).toMatchObject({ connected: false, settle: { exp: 120 } })
  })

  test('a stay that began after a half-finished exit is left at the server again', async () => {
    await stage.enter(seatedRoom())
    main().stop.mockRejectedValueOnce(new Error('停不下来'))
    await exit()
    void stage.model.connect()
    await pass()
    await stage.tell()
    await exit()
    expect(stage.server.leave).toHaveBeenCalledTimes(2)
  })

  test('a refused exit keeps the seat, and nothing reconnects behind the dialog', async () => {
    await stage.enter(seatedRoom())
    stage.server.leave.mockRejectedValueOnce(refusal(500, '稍后再试'))
    await exit()
    await pass(60_000)
    expect(stage.model).toMatchObject({
      roomActionError: '稍后再试',
      activeRoom: { id: 7 },
      connectionStopped: true,
    })
    expect(leases()).toHaveBeenCalledOnce()
  })

  test('an exit goes on when there is no network to stop; a dismissal settles nothing', async () => {
    await stage.enter(hostedRoom())
    main().stop.mockResolvedValueOnce(null)
    await stage.model.dismiss()
    await pass()
    expect(stage.server.leave).not.toHaveBeenCalled()
    expect(stage.path()).toBe('/lobby')
  })

  test('a return right after leaving joins again', async () => {
    await stage.enter(seatedRoom())
    await exit()
    clearCancelledJoin(7)
    await stage.go('/room/7')
    expect(stage.server.join).toHaveBeenCalledOnce()
  })

  test('a room opened while an exit still runs is entered when that ends, and the exit leads nowhere else', async () => {
    await stage.enter(seatedRoom())
    const stopping = holdNext<OverlayState>(main().stop)
    await exit()
    await stage.open(visitedRoom({ id: 8 }))
    stopping.resolve(initialOverlayState)
    await pass()
    expect(stage.path()).toBe('/room/8')
    expect(stage.model.activeRoom?.id).toBe(8)
  })

  test("an exit that outlives its account leaves the next one's room alone", async () => {
    await stage.enter(seatedRoom())
    const leaving = holdNext<SettleResult>(stage.server.leave)
    await exit()
    await stage.go('/clubs')
    switchAccount(5)
    setActiveRoom({ id: 7, title: '矿洞' })
    exitingRoom.value = true
    leaving.resolve({ settled: true, exp: 600 } as SettleResult)
    await pass()
    expect(stage.model).toMatchObject({ activeRoom: { id: 7 }, settle: null, roomActionBusy: true })
  })
})
