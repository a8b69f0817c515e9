import { ApiError } from '@vostrala/api/error'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { initialOverlayState, type OverlayState } from '../../bridge'
import { useAccount } from '../core/data'
import { clearActiveRoom, setActiveRoom } from './active-room'
import { beginJoinAttempt, cancelledJoinRoomId, clearCancelledJoin, exitingRoom } from './join-attempt'
import { holdNext, leaseFor, pass, stateOf, useTestNetwork } from './network.fixture'
import { startReconnection } from './reconnection'

const refreshMe = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('../core/session', async (original) => ({ ...(await original<object>()), refreshMe }))

const net = useTestNetwork()
const leases = () => net.server.lease.mock.calls.length
let wake: () => void

async function tell(state: OverlayState) {
  net.main.states.push(state)
  await pass()
}

/** The user sits in room 7, whose network has just gone off. */
beforeEach(async () => {
  refreshMe.mockClear()
  const onSystemResume = (listener: () => void) => ((wake = listener), () => {})
  Object.assign(window.vostrala.app, { onSystemResume })
  onTestFinished(startReconnection())
  setActiveRoom({ id: 7, title: '矿洞' })
  await net.enter(7, leaseFor(36_000_000))
  await tell(stateOf(7))
  await tell(initialOverlayState)
})

test('a new lease brings the network back after 3 s', async () => {
  await pass(2999)
  expect(leases()).toBe(0)
  await pass(1)
  expect([leases(), net.state.value.phase]).toEqual([1, 'preparing'])
  await pass(30_000)
  expect(leases()).toBe(1)
})

test('what fails is tried again ever more slowly, and afresh once it was up or the machine has slept', async () => {
  const asked: number[] = []
  net.server.lease.mockImplementation(async () => {
    asked.push(Date.now())
    throw new ApiError(503)
  })
  let since = Date.now()
  await pass(213_000)
  const gaps = () => asked.splice(0).map((time) => [(time - since) / 1000, (since = time)][0])
  expect(gaps()).toEqual([3, 6, 12, 24, 48, 60, 60])

  since = Date.now()
  wake()
  await pass(9000)
  expect(gaps()).toEqual([3, 6])
  await tell(stateOf(7))
  since = Date.now()
  await tell(initialOverlayState)
  await pass(3000)
  expect(gaps()).toEqual([3])
})

test.each<[string, () => unknown]>([
  ['was stopped by the user', () => net.leave(7)],
  ['is being left', () => (exitingRoom.value = true)],
  ['was left', () => clearActiveRoom(7)],
  ['is being entered by its page', () => void beginJoinAttempt(7, () => new Promise(() => {}))],
  [
    'is used on another device',
    () => {
      clearActiveRoom(7)
      useAccount().currentActiveRoom = { id: 7, title: '矿洞' }
    },
  ],
])('a room that %s stays as it is, also when the lease is under way already', async (_case, act) => {
  const lease = holdNext(net.server.lease)
  await pass(3000)
  await act()
  lease.resolve(leaseFor())
  await pass(120_000)
  expect([leases(), net.main.want.mock.calls.length]).toEqual([1, 1])
})

test('a lease that is refused for good ends it until the user asks', async () => {
  net.server.lease.mockRejectedValueOnce(new ApiError(403))
  await pass(120_000)
  expect([leases(), refreshMe.mock.calls.length, cancelledJoinRoomId.value]).toEqual([1, 1, 7])
  clearCancelledJoin(7)
  await pass(60_000)
  expect(net.state.value.phase).toBe('preparing')
})
