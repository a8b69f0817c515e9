/*
 * Follows the tray from the messages of a page to the menu, tooltip and notification that the user
 * gets, read back through `desktop`. `createTray` builds a service whose hint preference lives in
 * a variable, and `connect` adds the channels, so that payloads are checked on their way in. The
 * mocks in `actions` and the list `trays` are shared, so hooks clear the mocks before each test
 * and destroy the trays after it.
 */
import path from 'node:path'
import * as electron from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { desktop } from '../../dev/shell/desktop'
import { registryWithPages } from '../ipc/pages.fixture'
import { createTrayService, serveTray } from './index'
import type { TrayContext } from './tray'

const resources = path.join(import.meta.dirname, '../../resources')
const actions = { open: vi.fn(), social: vi.fn(), command: vi.fn(), quit: vi.fn() }
let trays: ReturnType<typeof createTrayService>[] = []
let trayHintShown: boolean

function createTray(platform: NodeJS.Platform, context: Partial<TrayContext> = {}) {
  const preferences = {
    getPreferences: () => ({ trayHintShown }),
    savePreferences: (patch: { trayHintShown: boolean }) => void (trayHintShown = patch.trayHintShown),
  }
  const tray = createTrayService({ electron, platform, preferences: preferences as never })
  trays.push(tray)
  // The overrides come last, so a test can replace the resources or the kind.
  const isThere = tray.createTray({ resources, kind: 'production', actions, ...context })
  return { ...tray, isThere }
}

/** Connects the tray to its channels. The returned function sends a message as the page does. */
function connect(tray: ReturnType<typeof createTrayService>) {
  const { registry, ask } = registryWithPages()
  serveTray(registry, { tray: tray.setTrayState, shell: tray.setTrayShellState })
  return (channel: 'tray:state' | 'shell:set-state', payload: unknown) => void ask(channel, payload)
}

const labels = () => desktop.tray()?.menu.map(({ label, type }) => (type === 'separator' ? '-' : label))

beforeEach(() => {
  vi.clearAllMocks()
  trayHintShown = false
})
// This also works for a service that never got an icon, since `destroyTray` looks for one first.
afterEach(() => {
  for (const tray of trays) tray.destroyTray()
  trays = []
})

// The count 2.7 is rounded down to 2, while the text '3' and -1 count as 0. An empty id drops the
// room, and 'yes' is not `true`, so the microphone counts as off. The ampersand is doubled in the
// menu but not in the tooltip.
test.each([
  [null, '沃斯拉', []],
  [{ unread: 2.7 }, '沃斯拉 · 2 条未读', []],
  [{ unread: 150 }, '沃斯拉 · 99+ 条未读', []],
  [{ unread: '3', room: { id: '', name: '无号' } }, '沃斯拉', []],
  [
    { unread: -1, micOn: true, room: { id: '7', name: '矿'.repeat(60) } },
    `沃斯拉 · ${'矿'.repeat(40)}`,
    ['-', `在房间：${'矿'.repeat(40)}`, '关闭麦克风', '返回房间…'],
  ],
  [
    { micOn: 'yes', room: { id: '7', name: 'A&B' } },
    '沃斯拉 · A&B',
    ['-', '在房间：A&&B', '打开麦克风', '返回房间…'],
  ],
])('the page says %j', (state, toolTip, room) => {
  const tray = createTray('win32')
  connect(tray)('tray:state', state)
  expect(desktop.tray()?.toolTip).toBe(toolTip)
  expect(labels()).toEqual(['打开主界面', ...room, '-', '退出'])
})

test('the social view is offered while signed in, and every entry acts', async () => {
  const send = connect(createTray('win32'))
  send('shell:set-state', { signedIn: 'true' })
  expect(labels()).not.toContain('展开社交栏')
  send('shell:set-state', { signedIn: true })
  send('tray:state', { room: { id: '7', name: '深岩' } })
  for (const label of ['打开主界面', '展开社交栏', '打开麦克风', '返回房间…', '退出'])
    await desktop.chooseMenu('tray', label)
  desktop.clickTray()
  // `open` counts two calls: one from its menu entry and one from the click on the icon.
  expect([actions.open, actions.social, actions.quit].map((act) => act.mock.calls.length)).toEqual([2, 1, 1])
  expect(actions.command.mock.calls).toEqual([['toggle-mic'], ['open-room']])
})

test('on macOS the menu opens by the right button alone, and the system tints the icon', () => {
  const { isThere } = createTray('darwin', { kind: 'development' })
  expect(isThere).toBe(true)
  // The menu is empty here because macOS gets no attached menu; the service keeps the built one
  // for the right click.
  expect(desktop.tray()).toEqual({ toolTip: `沃斯拉（development · pid ${process.pid}）`, menu: [] })
  desktop.clickTray('right-click')
  expect(desktop.menu('popup').map(({ label }) => label)).toEqual(['打开主界面', '', '退出'])
})

test('without an icon, and on Linux, there is no tray to hide in', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(createTray('linux').isThere).toBe(false)
  // Linux is turned down before an icon is loaded, so only the broken folder leads to a warning.
  expect(warn).not.toHaveBeenCalled()
  const broken = createTray('win32', { resources: '/nowhere' })
  expect([broken.isThere, broken.isTrayReady()]).toEqual([false, false])
  expect(String(warn.mock.calls[0]![1])).toContain('图标读不到或不是有效图片：')
})

test('the hint comes once, and waits for a system that can show it', () => {
  const { showTrayHintOnce } = createTray('win32')
  desktop.setNotificationsSupported(false)
  showTrayHintOnce()
  // The service returns before it saves the preference, so the hint is still due later.
  expect(trayHintShown).toBe(false)
  desktop.setNotificationsSupported(true)
  showTrayHintOnce()
  showTrayHintOnce()
  expect(desktop.notifications()).toEqual([
    { title: '沃斯拉还在后台运行', body: '点通知区的图标可以打开窗口。', silent: false },
  ])
})
