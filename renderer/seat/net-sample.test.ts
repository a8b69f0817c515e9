/*
 * Checks when the sample loop reports to the server, what a report holds in each state of the
 * network, and what a failed report leads to. The overlay state is a plain object that tests
 * replace, and the last measurement goes in through `setRoomQualitySample`. Both are read only
 * when a report is sent, so they can be set at any time before the tick.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { initialOverlayState, type OverlayState } from '../../bridge'
import { useAccount } from '../core/data'
import { whileExiting } from './join-attempt'
import { setRoomQualitySample, startNetSampleLoop, type RoomQualitySample } from './net-sample'

const reportRoomNet = vi.hoisted(() => vi.fn())
const refreshMe = vi.hoisted(() => vi.fn(async () => {}))
const overlay = vi.hoisted(() => ({ value: {} as OverlayState }))
vi.mock('../core/api/room-network', () => ({ reportRoomNet }))
vi.mock('../core/session', async (original) => ({ ...(await original<object>()), refreshMe }))
vi.mock('./overlay-state', async (original) => ({
  ...(await original<object>()),
  publicOverlayState: overlay,
}))
vi.mock('./lease-renewal', () => ({ renewRoomLeaseNow: () => {} }))

/**
 * Holds the listener that the loop registers for system resume, so that a test can call it.
 * Unsubscribing puts the empty function back.
 */
let resume = () => {}

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  reportRoomNet.mockResolvedValue(undefined)
  vi.stubGlobal('vostrala', {
    app: {
      onSystemResume: (listener: () => void) => {
        resume = listener
        return () => (resume = () => {})
      },
    },
  })
  useAccount().currentActiveRoom = { id: 7, title: '七号' }
})
afterEach(() => {
  useAccount().clear()
  vi.useRealTimers()
})

const up: OverlayState = { ...initialOverlayState, phase: 'online', roomId: '7', virtualIp: '10.0.0.2' }
const measured: RoomQualitySample = { roomId: 7, latencyMs: 12, lossPct: 1, link: 'p2p' }
const nothing = { virtual_ip: '', latency_ms: null, loss_pct: null, link_mode: '' }

// The address depends on the network and the measurements also on their own room. A sample from
// room 6 therefore loses its numbers but keeps the address, while a network of room 8 loses both.
test.each([
  ['up', up, measured, { virtual_ip: '10.0.0.2', latency_ms: 12, loss_pct: 1, link_mode: 'p2p' }],
  ['up, measured in an earlier room', up, { ...measured, roomId: 6 }, { ...nothing, virtual_ip: '10.0.0.2' }],
  ['up for another room', { ...up, roomId: '8' }, measured, nothing],
  ['still connecting', { ...up, phase: 'connecting' as const }, measured, nothing],
])('every 20 seconds the server hears of a network that is %s', async (_case, state, quality, sample) => {
  overlay.value = state
  setRoomQualitySample(quality)
  const stop = startNetSampleLoop()
  // Starting the loop sends nothing by itself; the first report comes after a full interval.
  await vi.advanceTimersByTimeAsync(19_999)
  expect(reportRoomNet).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(reportRoomNet.mock.calls).toEqual([[7, { kind: 'sample', sample }]])
  resume()
  // No time has to pass here, because the report is requested before the first `await` in
  // `sendRoomNetSample`.
  expect(reportRoomNet).toHaveBeenCalledTimes(2)
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reportRoomNet).toHaveBeenCalledTimes(2)
})

test('nothing is reported while the user leaves: the seat may be gone before the answer says so', async () => {
  const stop = startNetSampleLoop()
  // The exit lasts from 0 to 30 s and so covers the tick at 20 s. The tick at 40 s is the first
  // that may report.
  void whileExiting(() => new Promise((resolve) => setTimeout(resolve, 30_000)))
  await vi.advanceTimersByTimeAsync(30_000)
  expect(reportRoomNet).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(reportRoomNet).toHaveBeenCalledOnce()
  stop()
})

test('only a refusal that says the seat is gone asks for the account again', async () => {
  const stop = startNetSampleLoop()
  // Each rejection holds for one tick: the 500 at 20 s is swallowed, and the 404 at 40 s leads to
  // `refreshMe`.
  reportRoomNet.mockRejectedValueOnce({ status: 500 })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(refreshMe).not.toHaveBeenCalled()
  reportRoomNet.mockRejectedValueOnce({ status: 404 })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(refreshMe).toHaveBeenCalledOnce()
  stop()
})
