import { ApiError } from '@vostrala/api/error'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import * as seat from '.'
import { holdNext, leaseFor, pass, switchAccount, track, useTestNetwork } from './network.fixture'

const refreshMe = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('../core/session', async (original) => ({ ...(await original<object>()), refreshMe }))

const net = useTestNetwork()
const leases = () => net.server.lease.mock.calls
const lastTarget = () => net.main.want.mock.lastCall![0]

beforeEach(() => {
  refreshMe.mockClear()
  seat.setActiveRoom({ id: 7, title: '七号' })
})

test.each([
  [60_000, 40_000],
  [30_000, 30_000],
  [-5000, 30_000],
])('a lease with %i ms left is renewed after %i ms, and so is the next', async (left, delay) => {
  await net.enter(7, leaseFor(left))
  await pass(delay - 1)
  expect(leases()).toEqual([])
  await pass(1)
  expect(lastTarget().lease).toEqual(leaseFor())
  await pass(40_000)
  expect(leases()).toHaveLength(2)
})

test.each(['never', '9999-01-01T00:00:00Z'])('a lease that ends "%s" is left alone', async (expires_at) => {
  await net.enter(7, { ...leaseFor(), expires_at })
  await pass(3_600_000)
  expect(leases()).toEqual([])
})

test('a failing server or main process is asked again every 5 s, until the room is left', async () => {
  await net.enter(7, leaseFor())
  net.server.lease.mockRejectedValueOnce(new ApiError(500))
  net.main.want.mockRejectedValue(new Error('请等待组网服务修复完成'))
  await pass(50_000)
  expect(leases()).toHaveLength(3)
  await net.leave()
  await pass(60_000)
  expect(leases()).toHaveLength(3)
})

test('a main process that never answers is asked again too', async () => {
  await net.enter(7, leaseFor())
  holdNext(net.main.want)
  await pass(65_000)
  expect(net.main.want).toHaveBeenCalledTimes(3)
})

test.each([401, 403, 410])('status %i takes the network down and asks for the seat', async (status) => {
  await net.enter(7, leaseFor())
  net.server.lease.mockRejectedValue(new ApiError(status))
  await pass(100_000)
  expect([leases().length, net.state.value.phase, seat.cancelledJoinRoomId.value]).toEqual([1, 'off', 7])
  expect(refreshMe).toHaveBeenCalledOnce()
})

describe.each<[string, () => unknown]>([
  ['a leave', () => net.leave()],
  ['another room', () => net.enter(8, leaseFor())],
  ['a newer renewal', seat.renewRoomLeaseNow],
  ['another account', () => switchAccount(2)],
])('a renewal overtaken by %s', (_case, overtake) => {
  test.each(['lease', 'refusal'])('drops its %s', async (answer) => {
    await net.enter(7, leaseFor())
    const late = holdNext(net.server.lease)
    await pass(40_000)
    await overtake()
    await pass()
    const calls = () => [net.main.want.mock.calls.length, net.main.stop.mock.calls.length, vi.getTimerCount()]
    const before = calls()
    if (answer === 'lease') late.resolve(leaseFor())
    else late.reject(new ApiError(410))
    await pass()
    expect(calls()).toEqual(before)
  })
})

test('nothing is renewed while the network is off or its entry is cancelled', async () => {
  seat.renewRoomLeaseNow()
  await net.enter(7, leaseFor())
  await seat.cancelJoinAttempt(7)
  await pass(60_000)
  expect([seat.applyHostRelayToggle(7), leases()]).toEqual([false, []])
})

describe('network choices', () => {
  test('the relay is forced at once and for this stay only', async () => {
    await net.enter(7, leaseFor())
    expect([seat.applyHostRelayToggle(8), seat.applyHostRelayToggle(7)]).toEqual([false, true])
    await seat.setRoomForceRelay(7, true)
    expect(seat.applyHostRelayToggle(7)).toBe(false)
    await net.leave(7)
    await seat.requestRoomLease(7)
    expect(leases().map(([, body]) => body)).toEqual([{}, { force_relay: true }, {}])
  })

  test('chosen while the network is off, the relay waits for the entry', async () => {
    await seat.setRoomForceRelay(7, true)
    expect(leases()).toEqual([])
    await net.enter(7, leaseFor())
    expect(seat.effectiveForceRelay(7)).toBe(true)
  })

  test("on another room's page they leave the room in use alone", async () => {
    await net.enter(7, leaseFor())
    await seat.setRoomForceRelay(8, true)
    await seat.setRoomLatencyFirst(8, false)
    await pass(40_000)
    expect(leases()).toEqual([[7, {}]])
    expect(await net.leave(7)).toBe('stopped')
  })

  test('a lease that stalls ends their wait, and still reaches the network when it comes', async () => {
    await net.enter(7, leaseFor())
    const late = holdNext(net.server.lease)
    const choice = track(seat.setRoomLatencyFirst(7, true))
    await pass(20_000)
    expect(choice.outcome).toBe('done')
    late.resolve(leaseFor())
    await pass()
    expect(lastTarget().latencyFirst).toBe(true)
  })

  test('protocol and arguments count only in the diagnostics mode', async () => {
    await net.enter(7, leaseFor())
    await seat.setRoomTransportProto(7, 'tcp')
    await seat.setRoomCustomArgs(7, ' --mtu 1200 ')
    await seat.setRoomLatencyFirst(7, true)
    const target = { roomId: '7', lease: leaseFor(), latencyFirst: true }
    expect(lastTarget()).toStrictEqual({ ...target, transportProto: 'auto' })

    diagnosticsVisible.value = true
    seat.markOverlayHost(7, true)
    await net.enter(7, leaseFor())
    expect(lastTarget()).toEqual({ ...target, transportProto: 'tcp', customArgs: '--mtu 1200', isHost: true })
    await seat.setRoomCustomArgs(7, ' ')
    expect(seat.networkCustomArgs.value).toBe(null)
  })
})
