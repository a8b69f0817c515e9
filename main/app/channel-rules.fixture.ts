import type { SenderRule } from '../ipc/registry'

const named = (group: string, ...names: string[]) => names.map((name) => `${group}:${name}`)

/** Who may use which channel. */
export const senderRules: Record<SenderRule, string[]> = {
  anyone: [
    ...named('app', 'info', 'open-external', 'open-cloud-panel', 'open-cloud-host-web', 'ask-microphone'),
    ...named('app', 'open-background-service-settings', 'open-microphone-settings', 'copy-text'),
    ...named('app', 'take-join-code', 'report-error', 'report-lifecycle'),
    ...named('app', 'get-online-resume', 'set-online-session'),
    ...named('catalog', 'get', 'refresh'),
    ...named('games', 'probe', 'launch', 'pick', 'clear-pick'),
    ...named('chat-cache', 'get', 'set'),
    ...named('people-cache', 'get', 'set'),
    ...named('overlay', 'want', 'leave', 'state', 'quality-anchor', 'diagnose', 'test-peer'),
    ...named('update', 'state', 'download', 'install'),
    'deeplink:take',
    'social:open',
  ],
  window: [
    ...named('app', 'deep-start', 'deep-read', 'deep-cancel', 'upload-diagnostics', 'report-low-rating'),
    ...['start', 'current', 'read', 'cancel', 'upload'].map((name) => `app:network-test-${name}`),
    ...named('app', 'diagnostic-event', 'voice-trace', 'quit', 'popup-menu'),
    ...named('window', 'set-titlebar-height', 'minimize', 'is-maximized', 'toggle-maximize', 'close'),
    ...named('voice-key', 'configure', 'request-access'),
    'overlay:repair-helper',
    'shell:set-state',
    'tray:state',
  ],
  'window-frame': [
    ...named('steward-repair', 'start', 'read', 'message', 'permission', 'local-result', 'close', 'output'),
    ...named('app', 'save-image', 'copy-image', 'read-image'),
    ...named('notification-card', 'snapshot', 'ready', 'resize', 'open', 'dismiss', 'hover'),
  ],
  'main-window': [
    ...named('match-capture', 'list-sources', 'select-source'),
    ...named('voice-widget', 'update', 'available', 'screen-permission', 'request-screen-permission'),
    'voice-widget:open-screen-settings',
  ],
  'main-frame': [
    ...named('app', 'open-payment-window', 'close-payment-window', 'get-online-session'),
    ...named('prefs', 'get', 'set'),
    ...named('notifications', 'show', 'configure', 'view', 'read'),
  ],
  'voice-widget': ['voice-widget:snapshot'],
}

/** A sentence that the call fails with, or its reply. */
export type Outcome = string | { reply: unknown }

const specialOutcomes: Record<string, Outcome> = {
  'app:upload-diagnostics': '无效的客户端窗口',
  'match-capture:list-sources': '没有采集权限',
  'match-capture:select-source': '没有采集权限',
  'notification-card:snapshot': '没有通知窗口权限',
  'voice-key:configure': '无效的说话按键',
  'voice-widget:screen-permission': '没有屏幕权限查询权限',
  'voice-widget:request-screen-permission': '没有屏幕权限申请权限',
  'voice-widget:open-screen-settings': '没有系统设置访问权限',
  'voice-widget:snapshot': '仅语音小窗可读取语音状态',
  'app:deep-cancel': { reply: undefined },
  'app:network-test-cancel': { reply: undefined },
  'app:popup-menu': { reply: null },
  'notifications:show': { reply: false },
  'voice-widget:available': { reply: false },
  'window:is-maximized': { reply: false },
}

/** What a request gets whose sender is outside its channel's rule. */
export const outsiderOutcome = (channel: string): Outcome => specialOutcomes[channel] ?? '无效窗口'

/** What a sender within the rule is told who says something wrong. */
export const wrongRequests: [channel: string, args: unknown[], sentence: string][] = [
  ['app:open-external', ['file:///etc/passwd'], '不允许打开该链接'],
  ['app:open-external', ['no address'], '不允许打开该链接'],
  ['app:open-external', [7], '不允许打开该链接'],
  ['app:open-payment-window', ['a b', 'https://x'], '支付订单不合法'],
  ['app:close-payment-window', ['x'.repeat(129)], '支付订单不合法'],
  ['app:open-cloud-panel', [{ hostId: 0 }], '云主机不合法'],
  ['app:open-cloud-panel', [{ hostId: 1, url: 'https://example.com' }], '不允许打开该面板地址'],
  ['app:open-cloud-host-web', [{ hostId: 1, url: 'ftp://x' }], '不允许打开该后台地址'],
  ['app:get-online-resume', [0], '账号不合法'],
  ['app:get-online-resume', [1.5], '账号不合法'],
  ['app:set-online-session', ['x'.repeat(129)], '在线会话不合法'],
  ['app:set-online-session', [], '在线会话不合法'],
  ['app:copy-text', [null], '不是文本'],
  ['app:read-image', ['file:///etc/passwd'], '图片地址无效'],
  ['app:copy-image', [{ dataUrl: 'data:text/html,x' }], '只支持 PNG 图片数据'],
  ['app:deep-read', ['x'], '诊断任务不存在'],
  ['app:network-test-read', ['x'], '联网测试不存在或账号已切换'],
  ['match-capture:select-source', ['screen:0', 'yes'], '没有采集权限'],
  ['voice-key:configure', ['F13'], '无效的说话按键'],
  ['notification-card:snapshot', [], '没有通知窗口权限'],
  ['games:probe', [], '缺少游戏标识'],
  ['games:launch', [7], '缺少游戏标识'],
  ['games:pick', [null], '缺少游戏标识'],
  ['games:clear-pick', [{}], '缺少游戏标识'],
  ['chat-cache:get', ['7'], '缺少账号'],
  ['chat-cache:set', [0, {}], '缺少账号'],
  ['people-cache:get', [-1], '缺少账号'],
  ['people-cache:set', [1.5, {}], '缺少账号'],
  ['overlay:want', [{ roomId: '7', lease: {} }], '缺少房间号或租约'],
  ['overlay:want', [{ lease: { provider: 'mock' } }], '缺少房间号或租约'],
  ['overlay:leave', ['0123'], '房间号无效'],
  ['overlay:test-peer', ['7', null], '无效的测试目标'],
  ['steward-repair:message', [7], '无效消息'],
  ['steward-repair:output', [7, 'stdout', 0], '输出位置无效'],
  ['steward-repair:output', ['job', 'stdin', 0], '输出位置无效'],
  ['steward-repair:output', ['job', 'stdout', -1], '输出位置无效'],
]
