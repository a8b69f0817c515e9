import type { BrowserWindow, IpcMain, WebContents } from 'electron'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import * as electron from 'electron'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { IpcChannels, NotificationCardChannels, VoiceWidgetChannels } from '../../bridge/channels'
import { createIpcRegistry } from '../ipc/registry'
import { serveChannels } from './channels'
import { createServices, type Services } from './services'

type Listener = (event: unknown, ...args: unknown[]) => unknown
const requests = new Map<string, Listener>()
const messages = new Map<string, Listener>()
const folder = mkdtempSync(path.join(tmpdir(), 'vostrala-channels-'))

let count = 0
let services: Services

function createPage(hasWindow: boolean) {
  const mainFrame = {}
  const contents = {
    id: ++count,
    mainFrame,
    isDestroyed: () => false,
    once: vi.fn(),
    on: vi.fn(),
    send: vi.fn(),
  }
  const window = hasWindow
    ? { webContents: contents, isDestroyed: () => false, isFocused: () => true, isMaximized: () => true }
    : null
  return {
    contents: contents as unknown as WebContents,
    window: window as unknown as BrowserWindow | null,
    mainFrame,
  }
}
const main = createPage(true)
const other = createPage(true)
const foreign = createPage(false)
const senders = {
  main: { sender: main.contents, senderFrame: main.mainFrame },
  'frame in main': { sender: main.contents, senderFrame: {} },
  'other window': { sender: other.contents, senderFrame: other.mainFrame },
  'frame in other': { sender: other.contents, senderFrame: {} },
  'no window': { sender: foreign.contents, senderFrame: foreign.mainFrame },
}
type SenderName = keyof typeof senders

beforeAll(() => {
  electron.app.setPath('userData', folder)
  services = createServices(() => ({ kind: 'preview', rendererUrl: null }))
  services.windows.getMainWindow = () => main.window
  const ipcMain = {
    handle: (channel: string, listener: Listener) => requests.set(channel, listener),
    on: (channel: string, listener: Listener) => messages.set(channel, listener),
  } as unknown as IpcMain
  const registry = createIpcRegistry(ipcMain, {
    windowOf: (contents) => [main, other].find((each) => each.contents === contents)?.window ?? null,
    mainWindow: () => main.window,
    voiceWidget: () => null,
    all: () => [],
  })
  serveChannels(registry, {
    services,
    errors: { captureMainError: vi.fn() } as never,
    links: { takeDeepLink: () => null } as never,
    menu: { updateAppMenu: vi.fn() },
    profile: () => ({ kind: 'preview', rendererUrl: null }),
    prepareQuit: async () => {},
  })
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const ask = async (sender: SenderName, channel: string, args: unknown[]) => {
  try {
    return { reply: await requests.get(channel)!(senders[sender], ...args) }
  } catch (error) {
    return (error as Error).message
  }
}

test('every channel that a page may use has its handler, and no push has one', () => {
  const tables = [IpcChannels, NotificationCardChannels, VoiceWidgetChannels]
  const names = tables.flatMap((table) => Object.values(table) as string[])
  const pushes = names.filter((name) => !requests.has(name) && !messages.has(name))
  expect(Object.keys(IpcChannels)).toHaveLength(98)
  expect(pushes.toSorted()).toEqual([
    'app:system-resumed',
    'catalog:changed',
    'deeplink:open',
    'notification-card:state',
    'overlay:repair-progress',
    'overlay:report',
    'overlay:state-changed',
    'overlay:trace',
    'social:navigate',
    'tray:command',
    'update:state-changed',
    'voice-key:state',
    'voice-widget:request',
    'voice-widget:state',
    'window:maximized-changed',
    'window:visibility',
  ])
})

const room = { roomId: '7', lease: { provider: 'zivevu' } }
const invalid = '无效窗口'

/** Who is turned away, and what everybody is told who says something wrong. */
test.each<[channel: string, sender: SenderName, args: unknown[], outcome: string]>([
  ['app:deep-start', 'no window', [], invalid],
  ['app:deep-read', 'no window', ['x'], invalid],
  ['app:deep-read', 'other window', ['x'], '诊断任务不存在'],
  ['app:network-test-start', 'no window', [], invalid],
  ['app:network-test-current', 'no window', [], invalid],
  ['app:network-test-read', 'no window', ['x'], invalid],
  ['app:network-test-upload', 'no window', ['x'], invalid],
  ['app:upload-diagnostics', 'no window', ['x'], '无效的客户端窗口'],
  ['overlay:repair-helper', 'no window', ['room'], invalid],
  ['app:open-external', 'main', ['file:///etc/passwd'], '不允许打开该链接'],
  ['app:open-external', 'main', [7], '不允许打开该链接'],
  ['app:open-payment-window', 'other window', ['A1', 'https://x'], invalid],
  ['app:open-payment-window', 'frame in main', ['A1', 'https://x'], invalid],
  ['app:open-payment-window', 'main', ['a b', 'https://x'], '支付订单不合法'],
  ['app:close-payment-window', 'frame in main', ['A1'], invalid],
  ['app:open-cloud-panel', 'main', [{ hostId: 0 }], '云主机不合法'],
  ['app:open-cloud-panel', 'main', [{ hostId: 1, url: 'https://example.com' }], '不允许打开该面板地址'],
  ['app:open-cloud-host-web', 'main', [{ hostId: 1, url: 'ftp://x' }], '不允许打开该后台地址'],
  ['prefs:get', 'other window', [], invalid],
  ['prefs:get', 'frame in main', [], invalid],
  ['prefs:set', 'frame in main', [{}], invalid],
  ['app:get-online-session', 'frame in main', [], invalid],
  ['app:get-online-resume', 'main', [1.5], '账号不合法'],
  ['app:set-online-session', 'main', ['x'.repeat(129)], '在线会话不合法'],
  ['app:copy-text', 'main', [null], '不是文本'],
  ['app:read-image', 'frame in other', ['https://x'], invalid],
  ['app:read-image', 'other window', ['file:///etc/passwd'], '图片地址无效'],
  ['app:copy-image', 'main', [{ dataUrl: 'data:text/html,x' }], '只支持 PNG 图片数据'],
  ['app:save-image', 'no window', [{}], invalid],
  ['match-capture:list-sources', 'other window', [], '没有采集权限'],
  ['match-capture:select-source', 'other window', ['screen:0', true], '没有采集权限'],
  ['match-capture:select-source', 'main', ['screen:0', 'yes'], '没有采集权限'],
  ['voice-widget:screen-permission', 'other window', [], '没有屏幕权限查询权限'],
  ['voice-widget:request-screen-permission', 'other window', [], '没有屏幕权限申请权限'],
  ['voice-widget:open-screen-settings', 'other window', [], '没有系统设置访问权限'],
  ['voice-widget:snapshot', 'main', [], '仅语音小窗可读取语音状态'],
  ['voice-key:configure', 'no window', ['KeyV'], '无效的说话按键'],
  ['voice-key:request-access', 'no window', [], invalid],
  ['notification-card:snapshot', 'main', [], '没有通知窗口权限'],
  ['games:probe', 'main', [], '缺少游戏标识'],
  ['games:launch', 'main', [7], '缺少游戏标识'],
  ['games:pick', 'main', [null], '缺少游戏标识'],
  ['games:clear-pick', 'main', [{}], '缺少游戏标识'],
  ['chat-cache:get', 'main', ['7'], '缺少账号'],
  ['chat-cache:set', 'main', [0, {}], '缺少账号'],
  ['people-cache:get', 'main', [-1], '缺少账号'],
  ['people-cache:set', 'main', [1.5, {}], '缺少账号'],
  ['overlay:want', 'main', [{ roomId: '7', lease: {} }], '缺少房间号或租约'],
  ['overlay:leave', 'main', ['0123'], '房间号无效'],
  ['overlay:test-peer', 'main', ['7', null], '无效的测试目标'],
  ['steward-repair:start', 'frame in main', [], invalid],
  ['steward-repair:read', 'no window', [], invalid],
  ['steward-repair:message', 'main', [7], '无效消息'],
  ['steward-repair:permission', 'frame in other', [true], invalid],
  ['steward-repair:local-result', 'no window', [{}], invalid],
  ['steward-repair:close', 'frame in main', [], invalid],
  ['steward-repair:output', 'main', ['job', 'stdin', 0], '输出位置无效'],
  ['steward-repair:output', 'main', ['job', 'stdout', -1], '输出位置无效'],
])('%s from %s with %j: %s', async (channel, sender, args, outcome) => {
  expect(await ask(sender, channel, args)).toBe(outcome)
})

test.each<[channel: string, sender: SenderName, reply: unknown]>([
  ['voice-widget:available', 'other window', false],
  ['voice-widget:available', 'main', true],
  ['window:is-maximized', 'no window', false],
  ['window:is-maximized', 'other window', true],
  ['notifications:show', 'frame in main', false],
  ['app:deep-cancel', 'no window', undefined],
  ['app:network-test-cancel', 'no window', undefined],
  ['app:popup-menu', 'no window', null],
])('%s answers %s without refusing', async (channel, sender, reply) => {
  expect(await ask(sender, channel, [])).toEqual({ reply })
})

test('a room network, a repair, a network test and deep diagnostics keep out of each other', async () => {
  const { networkTests, deepDiagnostics } = services.diagnostics
  const isTesting = vi.spyOn(networkTests, 'busy').mockReturnValue(true)
  expect(await ask('main', 'overlay:want', [room])).toBe('请先结束联网测试，再进入房间')
  expect(await ask('main', 'overlay:repair-helper', ['room'])).toBe('请等待联网测试完成')
  expect(await ask('main', 'app:deep-start', [{}])).toBe('请等待联网测试完成')
  isTesting.mockRestore()
  const isDiagnosing = vi.spyOn(deepDiagnostics, 'busy').mockReturnValue(true)
  expect(await ask('main', 'app:network-test-start', [])).toBe('请先停止深度诊断')
  isDiagnosing.mockRestore()
  const isRepairing = vi.spyOn(services.repairs, 'isRepairing').mockReturnValue(true)
  expect(await ask('main', 'overlay:want', [room])).toBe('请等待组网服务修复完成')
  expect(await ask('main', 'app:network-test-start', [])).toBe('请等待组网服务修复完成')
  isRepairing.mockRestore()
})

test('a message from the wrong place has no effect', () => {
  const quit = vi.spyOn(electron.app, 'quit').mockImplementation(() => {})
  const setState = vi.spyOn(services.tray, 'setTrayState')
  messages.get('app:quit')!(senders['no window'])
  messages.get('tray:state')!(senders['no window'], { room: { id: '7', name: '房间' } })
  messages.get('window:close')!(senders['no window'])
  expect([quit.mock.calls, setState.mock.calls, services.seat.trayRoomId()]).toEqual([[], [], null])
  messages.get('tray:state')!(senders.main, { room: { id: '7', name: '房间' } })
  expect(services.seat.trayRoomId()).toBe('7')
})
