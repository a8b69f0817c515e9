import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
// Imported here so that the module is compiled before the tests: on a busy machine that takes seconds.
import '.'
import type * as Directories from '../directories'
import type * as Request from '../request'
import type * as Socket from '.'

class FakeSocket {
  static OPEN = 1
  static all: FakeSocket[] = []
  readyState = 0
  sent: any[] = []
  onopen!: () => void
  onmessage!: (event: { data: string }) => void
  onclose!: (event: { code: number; reason: string }) => void

  constructor(readonly url: string) {
    FakeSocket.all.push(this)
  }
  send(text: string) {
    this.sent.push(JSON.parse(text))
  }
  open() {
    this.readyState = FakeSocket.OPEN
    this.onopen()
  }
  says(frame: object | string) {
    this.onmessage({ data: typeof frame === 'string' ? frame : JSON.stringify(frame) })
  }
  close(code = 1006, reason = '') {
    this.readyState = 3
    this.onclose({ code, reason })
  }
}
const latest = () => FakeSocket.all.at(-1)!

let socket: typeof Socket
let request: typeof Request
let directories: typeof Directories

beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  FakeSocket.all = []
  vi.stubGlobal('WebSocket', FakeSocket)
  vi.stubGlobal('vostrala', {
    app: { diagnosticEvent: () => {}, setOnlineSession: async () => 1 },
    prefs: { set: async () => {} },
  })
  socket = await import('.')
  request = await import('../request')
  directories = await import('../directories')
  await request.setToken('token')
  await request.setClientOnlineId('online')
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

function connect() {
  socket.connectSocket()
  latest().open()
  latest().says({ type: 'ctl.ready', subs: ['user'] })
}

test('connects only with a session, once, and proves it first', async () => {
  request.signOutLocally()
  socket.connectSocket()
  expect([FakeSocket.all.length, socket.socketState.value]).toEqual([0, 'idle'])

  await request.setToken('token')
  await request.setClientOnlineId('online')
  socket.connectSocket()
  socket.connectSocket()
  expect(FakeSocket.all).toMatchObject([{ url: `ws://${location.host}/ws` }])
  latest().open()
  expect(latest().sent).toMatchObject([
    { type: 'ctl.auth', payload: { token: 'token', online_id: 'online' } },
  ])
  expect(socket.socketReady.value).toBe(false)
  latest().says({ type: 'ctl.ready', subs: ['user'] })
  expect([socket.socketReady.value, socket.socketSubs.value]).toEqual([true, ['user']])
  vi.advanceTimersByTime(30_000)
  expect(latest().sent.at(-1)).toMatchObject({ type: 'ctl.ping' })
})

test('reconnects ever more slowly until the server welcomes it', () => {
  connect()
  const waits = [1000, 2000, 4000, 8000, 16_000, 16_000]
  for (const [attempt, wait] of waits.entries()) {
    latest().close()
    vi.advanceTimersByTime(wait - 1)
    expect(FakeSocket.all).toHaveLength(attempt + 1)
    vi.advanceTimersByTime(1)
    expect(FakeSocket.all).toHaveLength(attempt + 2)
    latest().open()
  }
  latest().says({ type: 'ctl.ready' })
  latest().close(1013)
  vi.advanceTimersByTime(9999)
  expect(FakeSocket.all).toHaveLength(waits.length + 1)
  vi.advanceTimersByTime(1)
  expect(FakeSocket.all).toHaveLength(waits.length + 2)
})

describe('a server that falls silent is left for a new connection', () => {
  beforeEach(() => {
    // On a dead line, the socket never fires its `close` event.
    vi.spyOn(FakeSocket.prototype, 'close').mockImplementation(() => {})
    return () => void vi.restoreAllMocks()
  })

  test('before its welcome', () => {
    socket.connectSocket()
    latest().open()
    vi.advanceTimersByTime(30_000)
    expect(socket.socketState.value).toBe('offline')
    vi.advanceTimersByTime(1000)
    expect(FakeSocket.all).toHaveLength(2)
  })

  test.each<[string, () => unknown, number]>([
    ['after two lost answers to its pings', () => latest().says({ type: 'ctl.pong' }), 90],
    ['sooner after a lost request', () => socket.socketRequest('act.conv.list', {}).catch(() => {}), 60],
    ['never, where it has not answered any ping', () => {}, 600],
  ])('%s', (_case, begin, seconds) => {
    connect()
    vi.advanceTimersByTime(30_000)
    begin()
    let kept = 0
    for (; socket.socketReady.value && kept < 600; kept += 1) vi.advanceTimersByTime(1000)
    expect(kept).toBe(seconds)
  })

  test('but not because it was slow with several requests at once', () => {
    connect()
    for (const id of [1, 2, 3, 4]) socket.socketRequest('act.conv.read', { id }).catch(() => {})
    vi.advanceTimersByTime(15_000)
    expect(socket.socketReady.value).toBe(true)
  })
})

test.each([
  [4001, '', '账号已在其他客户端登录或在线状态已过期，请重新选择账号进入。'],
  [4003, '密码已修改', '密码已修改'],
  [4003, '', '登录凭据已失效，请重新验证身份。'],
])('close code %i with reason "%s" signs the page out', (code, reason, message) => {
  connect()
  latest().close(code, reason)
  expect([request.getToken(), request.sessionLostMessage.value]).toEqual([null, message])
  vi.advanceTimersByTime(60_000)
  expect([FakeSocket.all.length, socket.socketState.value]).toEqual([1, 'idle'])
})

test('a socket that was given up touches nothing any more', () => {
  connect()
  const old = latest()
  old.close = () => {}
  socket.closeSocket()
  connect()
  const heard = vi.fn()
  socket.onSocketMessage(heard)
  old.says({ type: 'push.profile' })
  old.onclose({ code: 4001, reason: '' })
  expect(heard).not.toHaveBeenCalled()
  expect([socket.socketReady.value, request.getToken()]).toEqual([true, 'token'])
})

test.each<[string, (id: string) => void, object]>([
  ['the server agrees', (id) => latest().says({ type: 'resp', id, ok: true, payload: 5 }), { value: 5 }],
  [
    'the server refuses',
    (id) => latest().says({ type: 'resp', id, ok: false, error: { code: 'muted', message: '已被禁言' } }),
    { reason: { name: 'SocketError', code: 'muted', message: '已被禁言' } },
  ],
  [
    'the server says nothing',
    () => vi.advanceTimersByTime(15_000),
    { reason: { code: 'request_timeout', message: '服务端没有及时响应，请重试' } },
  ],
  [
    'the connection breaks',
    () => latest().close(),
    { reason: { code: 'disconnected', message: '连接已断开，请重试' } },
  ],
])('a request when %s', async (_case, happens, outcome) => {
  connect()
  const reply = Promise.allSettled([socket.socketRequest('act.message.send', { body: 'hi' })])
  const { id, payload } = latest().sent.at(-1)
  expect(payload).toEqual({ body: 'hi' })
  happens(id)
  expect((await reply)[0]).toMatchObject(outcome)
})

test('before the welcome messages go out but requests fail', async () => {
  socket.connectSocket()
  latest().open()
  socket.socketSend('rt.conv.typing', { conversation_id: 1 })
  await expect(socket.socketRequest('act.conv.list', {})).rejects.toMatchObject({ code: 'offline' })
  expect(latest().sent.map(({ type }) => type)).toEqual(['ctl.auth', 'rt.conv.typing'])
})

test('a reply is as old as its request: what was pushed since then wins', () => {
  connect()
  void socket.socketRequest('act.conv.history', {})
  const { id } = latest().sent.at(-1)
  vi.advanceTimersByTime(1000)
  latest().says({ type: 'push.presence', user_id: 5, nickname: '新名' })
  latest().says({ type: 'resp', id, ok: true, payload: [{ user_id: 5, nickname: '旧名' }] })
  expect(directories.personNickname(5)).toBe('新名')
})

test('frames reach every listener and the directories, whatever one listener or frame does', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  connect()
  const heard: string[] = []
  socket.onSocketMessage(() => {
    throw new Error('broken')
  })
  const stop = socket.onSocketMessage((frame) => heard.push(frame.type))
  for (const frame of ['{', 'null', { type: 'push.presence', user_id: 5, nickname: '小五', avatar_url: '' }])
    latest().says(frame)
  stop()
  latest().says({ type: 'push.profile' })
  expect(heard).toEqual(['push.presence'])
  expect(directories.personNickname(5)).toBe('小五')
})
