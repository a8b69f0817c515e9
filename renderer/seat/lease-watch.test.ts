/*
 * Checks how the lease watch takes over a network that is already running when the page starts,
 * and how it reacts when the account's active room changes. A test first sets what the mocked main
 * process or server will answer, then calls `start`, which asks for the network's state
 * immediately. `pass` lets the work go on before the lease requests, network state and room cache
 * are compared.
 */
import { ApiError } from '@vostrala/api/error'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useAccount } from '../core/data'
import { cachedRef, fetchResource } from '../core/resources'
import { clearActiveRoom, setActiveRoom } from './active-room'
import { startLeaseWatch } from './lease-watch'
import { holdNext, leaseFor, pass, stateOf, switchAccount, useTestNetwork } from './network.fixture'

const getRoom = vi.hoisted(() => vi.fn())
vi.mock('../core/api/rooms', async (original) => ({ ...(await original<object>()), getRoom }))

const net = useTestNetwork()
const leases = () => net.server.lease.mock.calls

async function start() {
  onTestFinished(startLeaseWatch())
  await pass()
}

test.each([
  [false, {}],
  [true, { force_relay: true }],
])('a new page renews the network that it finds, relay forced: %s', async (forcedRelay, body) => {
  net.main.current.mockResolvedValue(stateOf(7, { forcedRelay }))
  await start()
  // The takeover asks for one lease at once. The second one within these 40 s shows that the
  // renewal goes on, with the same relay setting.
  await pass(40_000)
  expect(leases()).toEqual([
    [7, body],
    [7, body],
  ])
})

test('a sign-in after the reload takes the network over again', async () => {
  net.main.current.mockResolvedValue(stateOf(7))
  net.server.lease.mockRejectedValueOnce(new Error('offline'))
  await start()
  switchAccount(2)
  await pass()
  expect(net.main.want).toHaveBeenCalledOnce()
})

test('a network that was left before its state came is not brought back', async () => {
  const state = holdNext(net.main.current)
  await start()
  await net.leave()
  // The late answer still names room 7 as running. The takeover drops it because `leave` has
  // aborted its run meanwhile.
  state.resolve(stateOf(7))
  await pass()
  expect(leases()).toEqual([])
})

async function sitDown() {
  // The fetch below uses up the answer with a notice. A cached `{}` therefore proves that the room
  // was fetched again.
  getRoom.mockReset().mockResolvedValue({}).mockResolvedValueOnce({ notice: '' })
  await fetchResource('room-detail', [7])
  setActiveRoom({ id: 7, title: '七号' })
  await start()
  await net.enter(7, leaseFor())
}

test('a seat that a routine /me finds gone leaves neither the network nor a seated room behind', async () => {
  await sitDown()
  net.server.lease.mockRejectedValue(new ApiError(403))
  useAccount().currentActiveRoom = null
  await pass()
  expect(net.state.value.phase).toBe('off')
  expect(cachedRef('room-detail', [7]).value).toEqual({})
})

test.each([
  ['the same room from /me', () => (useAccount().currentActiveRoom = { id: 7, title: '新名' })],
  ["the user's own leave", () => clearActiveRoom(7)],
  ['another account', () => switchAccount(2)],
])('%s is no lost seat', async (_case, act) => {
  await sitDown()
  act()
  await pass()
  // The one `getRoom` call is the fetch in `sitDown`, so 0 and 1 mean neither a renewal nor a
  // refresh.
  expect([leases().length, getRoom.mock.calls.length]).toEqual([0, 1])
})
