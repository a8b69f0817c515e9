import { EventEmitter } from 'node:events'
import * as electron from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NotificationCardSnapshot, NotificationPrefs } from '../../bridge'
import { desktop } from '../../dev/shell/desktop'
import { record } from '../../dev/shell/record'
import type { ServedChannel } from '../ipc/pages.fixture'
import { createPush } from '../ipc/push'
import { createIpcRegistry } from '../ipc/registry'
import { createNotifications, serveNotificationCards, serveNotifications } from './index'

let windows: FakeWindow[]

class FakeWindow extends EventEmitter {
  bounds = { x: 0, y: 0, width: 0, height: 0 }
  opacity = 1
  isShown = false
  hasFocus = false
  loading!: { reject: (error: Error) => void }
  pushed: NotificationCardSnapshot[] = []
  mainFrame = {}
  webContents = Object.assign(new EventEmitter(), {
    mainFrame: this.mainFrame,
    setWindowOpenHandler() {},
    isDestroyed: () => this.isDestroyed(),
    send: (_channel: string, snapshot: NotificationCardSnapshot) => void this.pushed.push(snapshot),
  })

  constructor() {
    super()
    windows.push(this)
  }
  loadFile = () => new Promise<void>((_resolve, reject) => (this.loading = { reject }))
  getBounds = () => this.bounds
  setBounds = (bounds: FakeWindow['bounds']) => void (this.bounds = bounds)
  setOpacity = (opacity: number) => void (this.opacity = opacity)
  showInactive = () => void (this.isShown = true)
  isFocused = () => this.hasFocus
  isDestroyed = () => !windows.includes(this)
  destroy() {
    windows = windows.filter((window) => window !== this)
    this.emit('closed')
  }
}

const openSocial = vi.fn()
let main: FakeWindow
let prefs: NotificationPrefs
let notifications: ReturnType<typeof createNotifications>
let handlers: Map<string, (event: object, ...args: unknown[]) => unknown>

const cards = () => windows.filter((window) => window !== main)
const say = (window: FakeWindow, channel: ServedChannel, ...args: unknown[]) =>
  handlers.get(channel)!({ sender: window.webContents, senderFrame: window.mainFrame }, ...args)

const message = (conversationId: number, seq: number, more = {}) => ({
  userId: 1,
  conversationId,
  seq,
  title: '林小满',
  body: '今晚八点开黑吗？',
  kind: 'message',
  ...more,
})
const show = (...given: Parameters<typeof message>) => say(main, 'notifications:show', message(...given))

/** Reports the pages of these cards as drawn, and waits until all cards have stopped moving. */
async function settle(...ready: FakeWindow[]) {
  for (const card of ready) say(card, 'notification-card:ready', 71, false)
  await vi.advanceTimersByTimeAsync(600)
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  windows = []
  handlers = new Map()
  prefs = { mode: 'custom', corner: 'bottom-right' }
  main = new FakeWindow()
  const isAppPage = () => true
  const push = createPush(isAppPage)
  const mainWindow = () => (main.isDestroyed() ? null : main) as never
  notifications = createNotifications({
    electron: { ...electron, BrowserWindow: FakeWindow as never },
    platform: 'win32',
    profile: () => ({ kind: 'production', rendererUrl: null }),
    mainWindow,
    push,
    preferences: { getPreferences: () => ({ theme: 'dark', notifications: prefs }) as never },
    openSocial,
  })
  const register = handlers.set.bind(handlers)
  const registry = createIpcRegistry({ handle: register, on: register } as never, {
    windowOf: (contents) => windows.find((window) => window.webContents === (contents as unknown)) as never,
    mainWindow,
    voiceWidget: () => null,
    all: () => [],
    isAppPage,
    push,
  })
  serveNotifications(registry, notifications)
  serveNotificationCards(registry, notifications)
  notifications.setupNotifications(main as never)
  say(main, 'notifications:configure', { userId: 1, enabled: true })
})
afterEach(() => {
  notifications.resetNotifications()
  electron.screen.removeAllListeners()
  vi.useRealTimers()
})

test('a card slides in when it is drawn, stays its eight seconds and slides away', async () => {
  expect(await show(1, 1)).toBe(true)
  const [card] = cards()
  await vi.advanceTimersByTimeAsync(9000)
  expect(card!.isShown).toBe(false)

  say(card!, 'notification-card:ready', 72.3, false)
  expect([card!.isShown, card!.opacity, card!.bounds]).toEqual([
    true,
    0.15,
    { x: 1638, y: 1001, width: 356, height: 73 },
  ])
  await vi.advanceTimersByTimeAsync(7900)
  expect([card!.opacity, card!.bounds]).toEqual([1, { x: 1548, y: 991, width: 356, height: 73 }])

  await vi.advanceTimersByTimeAsync(200)
  expect(card!.pushed.at(-1)!.item).toBeNull()
  await vi.advanceTimersByTimeAsync(400)
  expect(cards()).toEqual([])
})

test('the pointer on a card stops its clock', async () => {
  await show(1, 1)
  const [card] = cards()
  await settle(card!)
  say(card!, 'notification-card:hover', true)
  await vi.advanceTimersByTimeAsync(20_000)
  await show(1, 2)
  expect(cards()).toEqual([card])
  expect(card!.pushed.at(-1)!.item).toMatchObject({ count: 2, expiresAt: null, remainingMs: 8000 })
  say(card!, 'notification-card:hover', false)
  await vi.advanceTimersByTimeAsync(8500)
  expect(cards()).toEqual([])
})

test('cards make room for a new one, and there are never more than three windows', async () => {
  for (const conversation of [1, 2, 3]) await show(conversation, 1)
  const [oldest, ...others] = cards()
  await settle(oldest!, ...others)
  expect(cards().map(({ bounds }) => bounds.y)).toEqual([833, 913, 993])
  await show(4, 1)
  expect(cards().slice(0, 2)).toEqual(others)
  expect(cards()).toHaveLength(3)
  await settle(cards()[2]!)
  expect(cards().map(({ bounds, opacity }) => [bounds.y, opacity])).toEqual([
    [833, 1],
    [913, 1],
    [993, 1],
  ])
})

test('a card that has to move while it slides in still arrives, in full', async () => {
  await show(1, 1)
  const [card] = cards()
  say(card!, 'notification-card:ready', 71, false)
  await vi.advanceTimersByTimeAsync(100)
  prefs = { mode: 'custom', corner: 'top-left' }
  notifications.applyNotificationPrefs()
  await vi.advanceTimersByTimeAsync(500)
  expect([card!.opacity, card!.bounds]).toEqual([1, { x: 16, y: 16, width: 356, height: 71 }])
})

test('cards stand on the screen that shows the main window', async () => {
  const screens = [0, 1920].map((x) => ({ bounds: { x, y: 0, width: 1920, height: 1080 } }))
  await show(1, 1)
  const [card] = cards()
  await settle(card!)
  main.bounds = { x: 1500, y: 0, width: 1400, height: 760 }
  desktop.setDisplays(screens)
  await settle()
  expect(card!.bounds.x).toBe(1548 + 1920)
  main.bounds = { x: 0, y: 0, width: 1400, height: 760 }
  main.emit('move')
  await settle()
  expect(card!.bounds.x).toBe(1548)
  desktop.setDisplays(screens.slice(0, 1))
})

test('who prefers stillness sees cards come and go at once', async () => {
  await show(1, 1)
  const [card] = cards()
  say(card!, 'notification-card:ready', 71, true)
  expect([card!.opacity, card!.bounds.x]).toEqual([1, 1548])
  say(card!, 'notification-card:dismiss')
  expect(cards()).toEqual([])
})

test('a click opens the conversation and takes its card away', async () => {
  await show(7, 1)
  const [card] = cards()
  await settle(card!)
  say(card!, 'notification-card:open')
  say(card!, 'notification-card:open')
  expect(openSocial.mock.calls).toEqual([[{ view: 'messages', conversationId: 7 }]])
})

test.each([
  ['does not get ready', () => vi.advanceTimersByTime(10_000)],
  ['does not load', (card: FakeWindow) => card.loading.reject(new Error('gone'))],
  ['crashes', (card: FakeWindow) => card.webContents.emit('render-process-gone', {}, { reason: 'oom' })],
])('a card whose page %s makes way for the next message', async (_case, fail) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  await show(1, 1)
  fail(cards()[0]!)
  await vi.advanceTimersByTimeAsync(0)
  expect(cards()).toEqual([])
  expect(warn).toHaveBeenCalledExactlyOnceWith('[notifications] 提醒窗口加载失败', expect.any(Error))
  expect(await show(1, 2)).toBe(true)
  expect(cards()).toHaveLength(1)
})

test('a card that somebody else closes takes its notification along', async () => {
  await show(1, 1)
  cards()[0]!.destroy()
  await show(2, 1)
  expect(cards()).toHaveLength(1)
})

test('a conversation that the user looks at needs no card', async () => {
  await show(1, 1)
  await show(2, 1)
  say(main, 'notifications:view', 1)
  expect(cards()).toHaveLength(2)
  main.hasFocus = true
  main.emit('focus')
  expect(cards()).toHaveLength(1)
  expect(await show(1, 5)).toBe(false)
  main.hasFocus = false
  expect(await show(1, 5)).toBe(false)
  expect(await show(1, 6)).toBe(true)
})

test.each([
  ['another user signs in', () => say(main, 'notifications:configure', { userId: 2, enabled: true })],
  ['the user wants none', () => say(main, 'notifications:configure', { userId: 1, enabled: false })],
  ['the page loads anew', () => main.webContents.emit('did-navigate')],
  ['the main window closes', () => main.destroy()],
  ['the user signs out', () => notifications.resetNotifications()],
])('nothing is left when %s', async (_case, happen) => {
  await show(1, 1)
  await settle(...cards())
  happen()
  expect(cards()).toEqual([])
  expect(await show(1, 2)).toBe(false)
})

test.each([
  [message(1, 0)],
  [message(1, 1, { title: ' ' })],
  [message(1, 1, { kind: 'news' })],
  [message(1, 1, { body: undefined })],
  [message(1, 1, { userId: 2 })],
  [null],
])('%j is not shown', async (payload) => {
  expect(await say(main, 'notifications:show', payload)).toBe(false)
  expect(cards()).toEqual([])
})

test.each([
  ['https://cdn.test/a b.webp?v=1', 'https://cdn.test/a%20b.webp?v=1'],
  ['https://me:pw@cdn.test/a.webp', ''],
  ['file:///etc/passwd', ''],
  [7, ''],
])('the picture %j is loaded from %j', async (avatarUrl, address) => {
  await show(1, 1, { avatarUrl })
  const snapshot = (await say(cards()[0]!, 'notification-card:snapshot')) as NotificationCardSnapshot
  expect(snapshot.item!.avatarUrl).toBe(address)
})

test('a page that is no card, or no longer one, has no say', async () => {
  await show(1, 1)
  const [card] = cards()
  await settle(card!)
  await expect(say(main, 'notification-card:snapshot')).rejects.toThrow('没有通知窗口权限')
  say(main, 'notification-card:dismiss')
  expect(await say(card!, 'notifications:show', message(2, 1))).toBe(false)
  expect(cards()).toEqual([card])
  say(card!, 'notification-card:dismiss')
  await expect(say(card!, 'notification-card:snapshot')).rejects.toThrow('没有通知窗口权限')
})

test('the system shows notifications instead of cards when the user prefers it', async () => {
  await show(1, 1)
  prefs = { mode: 'system', corner: 'bottom-right' }
  notifications.applyNotificationPrefs()
  expect(cards()).toEqual([])
  for (let conversation = 1; conversation <= 33; conversation++)
    await show(conversation, 1, { title: `会话 ${conversation}`, silent: true })
  const replaced = record.notifications.at(-1)!
  await show(33, 2, { title: '会话 33' })
  replaced.emit('click')
  expect(openSocial).not.toHaveBeenCalled()
  const shown = desktop.notifications()
  expect([shown.length, shown[0]!.title, shown[0]!.silent, shown.at(-1)]).toEqual([
    32,
    '会话 2',
    true,
    { title: '会话 33', body: '今晚八点开黑吗？', silent: false },
  ])

  await desktop.clickNotification('会话 5')
  expect(openSocial.mock.calls).toEqual([[{ view: 'messages', conversationId: 5 }]])
  say(main, 'notifications:read', 33, 1)
  expect(desktop.notifications().at(-1)!.title).toBe('会话 33')
  say(main, 'notifications:read', 33, 2)
  expect(desktop.notifications().at(-1)!.title).toBe('会话 32')

  desktop.setNotificationsSupported(false)
  expect(await show(40, 1)).toBe(false)
  desktop.setNotificationsSupported(true)
})
