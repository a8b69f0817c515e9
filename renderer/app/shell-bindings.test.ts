import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import type { DeepLink, TrayCommand } from '../../bridge'
import { useAccount } from '../core/data'
import { useVoice } from '../voice'
import { bindDeepLinks } from './deep-links'
import { syncTray } from './tray-sync'

vi.mock('../voice', async () => {
  const { reactive } = await import('vue')
  const voice = reactive({ micEnabled: false, toggleMic() {}, notify: vi.fn() })
  return { useVoice: () => voice }
})

const router = createRouter({
  history: createMemoryHistory(),
  routes: [
    { name: 'join', path: '/join/:code', component: {} },
    { name: 'room', path: '/room/:id', component: {} },
    { name: 'event-detail', path: '/events/:slug', component: {} },
    { name: 'payment-result', path: '/payment/:orderNo', component: {} },
    { name: 'realname-result', path: '/realname', component: {} },
  ],
})
const push = vi.spyOn(router, 'push').mockResolvedValue(undefined)
let pending: DeepLink | null = null
let openLink: ((link: DeepLink) => void) | undefined
let command: ((command: TrayCommand) => void) | undefined
const setState = vi.fn()

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  vi.stubGlobal('vostrala', {
    deeplink: {
      // The main process pushes links from this request on, so there must already be a listener.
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
  const toggleMic = vi
    .spyOn(voice, 'toggleMic')
    .mockImplementation(async (on) => void (voice.micEnabled = on))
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
  toggleMic.mockRejectedValueOnce('denied')
  command!('toggle-mic')
  await nextTick()
  expect(voice.notify).toHaveBeenCalledWith('denied')
  stop()
  voice.micEnabled = false
  await nextTick()
  expect(setState).toHaveBeenCalledTimes(3)
  toggleMic.mockRestore()
})
