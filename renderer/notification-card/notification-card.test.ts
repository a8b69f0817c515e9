import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NotificationCardSnapshot, NotificationItem } from '../../bridge'
import NotificationCard from './NotificationCard.vue'
import NotificationView from './NotificationView.vue'

const item: NotificationItem = {
  id: '1',
  userId: 1,
  conversationId: 7,
  seq: 1,
  title: '林小满',
  body: '今晚八点开黑吗？',
  kind: 'message',
  silent: false,
  avatarUrl: '',
  count: 1,
  expiresAt: null,
  remainingMs: 8000,
}
const snapshot = (more: Partial<NotificationItem> | null = {}, revision = 1): NotificationCardSnapshot => ({
  revision,
  theme: 'dark',
  corner: 'bottom-right',
  item: more && { ...item, ...more },
})

let pushState: (snapshot: NotificationCardSnapshot) => void
const bridge = {
  snapshot: vi.fn(async () => snapshot()),
  onState: vi.fn((callback: typeof pushState) => {
    pushState = callback
    return () => {}
  }),
  ready: vi.fn(),
  resize: vi.fn(),
  open: vi.fn(),
  dismiss: vi.fn(),
  hover: vi.fn(),
}
const animate = vi.fn()

async function open(first = snapshot()) {
  bridge.snapshot.mockResolvedValueOnce(first)
  const card = mount(NotificationCard, { props: { bridge } })
  await flushPromises()
  return card
}

beforeEach(() => {
  vi.clearAllMocks()
  HTMLElement.prototype.animate = animate
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue({ height: 72.4 } as DOMRect)
})
afterEach(() => void vi.useRealTimers())

test('reports once that it is drawn, and hands on what the user does', async () => {
  const card = await open()
  expect(bridge.ready.mock.calls).toEqual([[73, false]])
  await card.find('article').trigger('pointerenter')
  await card.find('article').trigger('pointerenter')
  await card.find('[aria-label="打开林小满的会话"]').trigger('click')
  await card.find('[aria-label="关闭通知"]').trigger('click')
  expect(bridge.hover.mock.calls).toEqual([[true]])
  expect([bridge.open, bridge.dismiss].map((send) => send.mock.calls)).toEqual([[[]], [[]]])
})

test('follows newer states only; a message that is new moves', async () => {
  const card = await open()
  pushState(snapshot({ seq: 2, body: '我先去吃饭', count: 2 }, 5))
  await flushPromises()
  expect(card.text()).toContain('我先去吃饭')
  expect(animate).toHaveBeenCalledOnce()
  pushState(snapshot({ body: '旧的' }, 4))
  pushState(snapshot({ seq: 2, body: '我先去吃饭', count: 2, remainingMs: 100 }, 6))
  await flushPromises()
  expect(card.text()).toContain('我先去吃饭')
  expect(animate).toHaveBeenCalledOnce()
})

test('a card that leaves keeps its words and takes no more clicks', async () => {
  const card = await open()
  pushState(snapshot(null, 2))
  await flushPromises()
  expect(card.text()).toContain('今晚八点开黑吗？')
  expect(card.find('article').attributes('inert')).toBeDefined()
  await card.find('[aria-label="关闭通知"]').trigger('click')
  expect(bridge.dismiss).not.toHaveBeenCalled()
})

test.each([
  [{ title: '🐧企鹅', count: 1 }, '🐧', null],
  [{ kind: 'mention', count: 2 }, '@', '2 条新消息'],
  [{ count: 120 }, '林', '99+ 条'],
] as const)('%j shows %s and %s', async (more, letter, badge) => {
  const card = await open(snapshot(more))
  expect(card.find('.avatar [data-initial]').attributes('data-initial')).toBe(letter)
  expect(card.find('.badge').exists() ? card.find('.badge').text() : null).toBe(badge)
})

test('the bar shrinks with the time that is left, and stands while the card is held', async () => {
  vi.useFakeTimers()
  const card = await open(snapshot({ remainingMs: 6000 }))
  const width = () => card.find<HTMLElement>('.time span').element.style.width
  await vi.advanceTimersByTimeAsync(1000)
  expect(width()).toBe('75%')
  pushState(snapshot({ expiresAt: Date.now() + 6000 }, 2))
  await vi.advanceTimersByTimeAsync(2000)
  expect(width()).toBe('50%')
})

test('a card that learns nothing never asks to be shown', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  bridge.snapshot.mockRejectedValueOnce(new Error('没有通知窗口权限'))
  mount(NotificationCard, { props: { bridge } })
  await flushPromises()
  expect(warn).toHaveBeenCalledWith('[notifications] 状态同步失败', expect.any(Error))
  expect(bridge.ready).not.toHaveBeenCalled()
})

test('the page with all cards takes clicks only while the pointer is on one of them', async () => {
  const all = (revision: number, ...ids: string[]) => ({
    ...snapshot(null, revision),
    items: ids.map((id) => ({ ...item, id })),
  })
  const onPointer = vi.fn((_callback: (place: { x: number; y: number }) => void) => () => {})
  const interactive = vi.fn()
  const own = { ...bridge, snapshot: async () => all(1, '2', '1'), onPointer, interactive }
  const view = mount(NotificationView, { props: { bridge: own as never } })
  await flushPromises()
  expect(bridge.ready).toHaveBeenCalledOnce()

  const [newest, oldest] = view.findAll('article')
  document.elementFromPoint = () => newest!.find('.title').element
  onPointer.mock.lastCall![0]({ x: 20, y: 20 })
  await oldest!.trigger('pointerenter')
  await oldest!.find('[aria-label="关闭通知"]').trigger('click')
  expect(bridge.dismiss.mock.calls).toEqual([['1']])
  pushState(all(2, '2'))
  await flushPromises()
  expect(bridge.hover.mock.calls.map(String)).toEqual(['2,true', '2,false', '1,true', '1,false'])
  expect(interactive.mock.calls).toEqual([[true], [false]])
})
