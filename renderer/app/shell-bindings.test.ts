import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import type { Router } from 'vue-router'
import { initialOverlayState, type DeepLink, type OverlayState, type TrayCommand } from '../../bridge'
import { useVoice } from '../voice'
import { useAccount } from './data'
import { bindDeepLinks } from './deep-links'
import { setRoomQualitySample, startNetSampleLoop, type RoomQualitySample } from './net-sample'
import { syncTray } from './tray-sync'

const reportRoomNet = vi.hoisted(() => vi.fn())
const refreshMe = vi.hoisted(() => vi.fn(async () => {}))
const overlay = vi.hoisted(() => ({ value: {} as OverlayState }))
vi.mock('./api/room-network', () => ({ reportRoomNet }))
vi.mock('./session', async (original) => ({ ...(await original<object>()), refreshMe }))
vi.mock('../rooms/overlay-client', () => ({ publicOverlayState: overlay }))

const push = vi.fn()
const router = { push } as unknown as Router
let pending: DeepLink | null = null
let openLink: ((link: DeepLink) => void) | undefined
let command: ((command: TrayCommand) => void) | undefined
const setState = vi.fn()
let resume = () => {}

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  reportRoomNet.mockResolvedValue(undefined)
  vi.stubGlobal('vostrala', {
    deeplink: {
      // From this request on the main process pushes.
      take: async () => {
        expect(openLink).toBeDefined()
        return pending
      },
      onOpen: (listener: typeof openLink) => {
        openLink = listener
        return () => (openLink = undefined)
      },
    },
    tray: {
      setState,
      onCommand: (listener: typeof command) => {
        command = listener
        return () => (command = undefined)
      },
    },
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

test.each<[DeepLink, unknown]>([
  [
    { kind: 'room', roomCode: 'AB12' },
    { name: 'join', params: { code: 'AB12' } },
  ],
  [
    { kind: 'event', slug: 'cup' },
    { name: 'event-detail', params: { slug: 'cup' } },
  ],
  [
    { kind: 'payment', orderNo: 'N1' },
    { name: 'payment-result', params: { orderNo: 'N1' } },
  ],
  [{ kind: 'realname' }, { name: 'realname-result' }],
  [{ kind: 'open' }, null],
])('the link %o leads to %o, whether it waited or comes later', async (link, page) => {
  const expected = page ? [[page]] : []
  pending = link
  const stop = bindDeepLinks(router)
  await vi.advanceTimersByTimeAsync(0)
  expect(push.mock.calls).toEqual(expected)
  openLink!(link)
  expect(push.mock.calls).toEqual([...expected, ...expected])
  stop()
  expect(openLink).toBe(undefined)
})

test('the tray shows the room and the microphone, and its commands act on them', async () => {
  const voice = useVoice()
  const toggleMic = vi.spyOn(voice, 'toggleMic').mockImplementation((on) => void (voice.micEnabled = on))
  const stop = syncTray(router)
  command!('open-room')
  expect(push).toHaveBeenCalledWith({ name: 'room', params: { id: 7 } })
  command!('toggle-mic')
  expect(toggleMic).toHaveBeenCalledWith(true)
  await nextTick()
  useAccount().currentActiveRoom = null
  await nextTick()
  command!('open-room')
  expect(push).toHaveBeenCalledOnce()
  const room = { id: '7', name: '七号' }
  expect(setState.mock.calls.flat()).toEqual([
    { room, micOn: false, unread: 0 },
    { room, micOn: true, unread: 0 },
    { room: null, micOn: true, unread: 0 },
  ])
  stop()
  voice.micEnabled = false
  await nextTick()
  expect(setState).toHaveBeenCalledTimes(3)
  toggleMic.mockRestore()
})

const up: OverlayState = { ...initialOverlayState, phase: 'online', roomId: '7', virtualIp: '10.0.0.2' }
const measured: RoomQualitySample = { roomId: 7, latencyMs: 12, lossPct: 1, link: 'p2p' }
const nothing = { virtual_ip: '', latency_ms: null, loss_pct: null, link_mode: '' }

test.each([
  ['up', up, measured, { virtual_ip: '10.0.0.2', latency_ms: 12, loss_pct: 1, link_mode: 'p2p' }],
  ['up, measured in an earlier room', up, { ...measured, roomId: 6 }, { ...nothing, virtual_ip: '10.0.0.2' }],
  ['up for another room', { ...up, roomId: '8' }, measured, nothing],
  ['still connecting', { ...up, phase: 'connecting' as const }, measured, nothing],
])('every 20 seconds the server hears of a network that is %s', async (_case, state, quality, sample) => {
  overlay.value = state
  setRoomQualitySample(quality)
  const stop = startNetSampleLoop()
  await vi.advanceTimersByTimeAsync(19_999)
  expect(reportRoomNet).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(reportRoomNet.mock.calls).toEqual([[7, { kind: 'sample', sample }]])
  resume()
  expect(reportRoomNet).toHaveBeenCalledTimes(2)
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reportRoomNet).toHaveBeenCalledTimes(2)
})

test('only a refusal that says the seat is gone asks for the account again', async () => {
  const stop = startNetSampleLoop()
  reportRoomNet.mockRejectedValueOnce({ status: 500 })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(refreshMe).not.toHaveBeenCalled()
  reportRoomNet.mockRejectedValueOnce({ status: 404 })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(refreshMe).toHaveBeenCalledOnce()
  stop()
})
