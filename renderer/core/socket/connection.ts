import {
  CloseCode,
  type ClientMessageType,
  type ServerFrame,
  type SocketEnvelope,
  type SocketResponse,
} from '@vostrala/ws-protocol'
import { computed, readonly, ref, shallowRef } from 'vue'
import { harvestDirectories } from '../directories'
import {
  apiBase,
  getClientOnlineId,
  getToken,
  parseServerJson,
  sendDiagnosticEvent,
  signOutLocally,
} from '../request'
import { PendingRequests, SocketError } from './pending-requests'

const HEARTBEAT_MS = 30_000
/** How long the server may take to send `ctl.ready`. */
const WELCOME_MS = 30_000
/** After this many pings in a row without an answer, the connection counts as dead, even if nobody has closed it. */
const LOST_PINGS = 2
/** The shortest wait before a new connection if the server has asked the client to try again later. */
const PATIENCE_MS = 10_000

const state = ref<'idle' | 'connecting' | 'ready' | 'offline'>('idle')
const subs = shallowRef<readonly unknown[]>([])
const listeners = new Set<(frame: ServerFrame) => void>()
const pending = new PendingRequests(doubt)
let current: WebSocket | null = null
let keepConnected = false
let retries = 0
let sentFrames = 0
let heartbeat: ReturnType<typeof setInterval> | undefined
let welcome: ReturnType<typeof setTimeout> | undefined
/** The number of pings since the last answer to one. Null as long as this server has never answered a ping. */
let unanswered: number | null = null
let reconnect: ReturnType<typeof setTimeout> | undefined

export const socketState = readonly(state)
/** True from the server's `ctl.ready` until the connection closes. */
export const socketReady = computed(() => state.value === 'ready')
/** The topics that the server sends to this client, as it last named them. */
export const socketSubs = readonly(subs)

const endpoint = () => new URL('/ws', apiBase()).href.replace(/^http/, 'ws')
const nextSocketId = () => `c-${(++sentFrames).toString(36)}-${Date.now().toString(36)}`
const reconnectDelay = (retry: number) => Math.min(1000 * 2 ** retry, 16_000)

type WsEvent = Omit<Extract<Parameters<typeof sendDiagnosticEvent>[0], { kind: 'ws' }>, 'kind'>
const report = (event: WsEvent) => sendDiagnosticEvent({ kind: 'ws', ...event })

function send(type: ClientMessageType, payload?: object): string {
  const id = nextSocketId()
  const envelope: SocketEnvelope = { id, type, payload }
  if (current?.readyState === WebSocket.OPEN) current.send(JSON.stringify(envelope))
  return id
}

/** Opens the connection and keeps it open until `closeSocket`. Needs a signed-in user with an online session. */
export function connectSocket(): void {
  keepConnected = true
  if (current) return
  const token = getToken()
  const onlineId = getClientOnlineId()
  if (!token || !onlineId) return

  report({ state: 'connecting', retry: retries })
  state.value = 'connecting'
  let socket: WebSocket
  try {
    socket = new WebSocket(endpoint())
  } catch {
    state.value = 'offline'
    return scheduleReconnect()
  }
  current = socket
  unanswered = null
  welcome = setTimeout(giveUp, WELCOME_MS)
  // Late events of a closed or replaced socket must not change the state of the new one.
  const whileCurrent =
    <E>(handle: (event: E) => void) =>
    (event: E) => {
      if (socket === current) handle(event)
    }
  socket.onopen = whileCurrent(() => {
    report({ state: 'open' })
    send('ctl.auth', { token, online_id: onlineId })
  })
  socket.onmessage = whileCurrent((event: MessageEvent) => receive(event.data))
  socket.onclose = whileCurrent(closed)
  socket.onerror = whileCurrent(() => report({ state: 'error' }))
}

function receive(text: string): void {
  let frame: ServerFrame
  try {
    frame = parseServerJson(text) as ServerFrame
  } catch {
    return
  }
  if (typeof frame?.type !== 'string') return
  // Collects the people and clubs that the frame mentions. The data in a reply may be as old as its request.
  harvestDirectories(frame, pending.since(frame.id as string))
  if (frame.type === 'resp') return pending.settle(frame as unknown as SocketResponse)

  if (frame.type === 'ctl.ready') {
    report({ state: 'ready' })
    retries = 0
    state.value = 'ready'
    subs.value = Array.isArray(frame.subs) ? frame.subs : []
    clearTimeout(welcome)
    clearInterval(heartbeat)
    heartbeat = setInterval(ping, HEARTBEAT_MS)
  } else if (frame.type === 'ctl.pong') unanswered = 0
  else if (frame.type === 'ctl.subs.reload' && Array.isArray(frame.subs)) subs.value = frame.subs

  for (const listener of listeners) {
    try {
      listener(frame)
    } catch (error) {
      console.error('[socket] 推送处理失败', frame.type, error)
    }
  }
}

function ping(): void {
  if (unanswered === LOST_PINGS) return giveUp()
  send('ctl.ping')
  if (unanswered !== null) unanswered += 1
}

/** Called when a request got no answer. From now on the server must answer pings, even if it has never done so. */
function doubt(): void {
  // Several requests often get lost together. One ping is enough to check the connection.
  if (!unanswered) {
    unanswered = 0
    ping()
  }
}

/** Replaces a connection on which the server is silent by a new one. */
function giveUp(): void {
  report({ state: 'error' })
  const silent = current
  // Comes before `close`, so that nothing waits for the socket's `close` event: on a dead line, it may take minutes.
  tearDown()
  silent?.close()
  scheduleReconnect()
}

function closed({ code, reason }: CloseEvent): void {
  report({ state: 'closed', code, retry: retries })
  tearDown()
  if (code === CloseCode.sessionTaken)
    endSession('账号已在其他客户端登录或在线状态已过期，请重新选择账号进入。')
  else if (code === CloseCode.credentialsRevoked) endSession(reason || '登录凭据已失效，请重新验证身份。')
  else scheduleReconnect(code === CloseCode.tryAgainLater ? PATIENCE_MS : 0)
}

function endSession(message: string): void {
  keepConnected = false
  state.value = 'idle'
  signOutLocally(message)
}

function tearDown(): void {
  clearTimeout(welcome)
  clearInterval(heartbeat)
  current = null
  pending.failAll(new SocketError('disconnected', '连接已断开，请重试'))
  if (state.value !== 'idle') state.value = 'offline'
}

function scheduleReconnect(atLeast = 0): void {
  if (!keepConnected || reconnect !== undefined) return
  const delay = Math.max(atLeast, reconnectDelay(retries))
  retries += 1
  report({ state: 'retry', retry: retries, delay_ms: delay })
  reconnect = setTimeout(() => {
    reconnect = undefined
    connectSocket()
  }, delay)
}

export function closeSocket(): void {
  report({ state: 'manual_close' })
  keepConnected = false
  clearTimeout(reconnect)
  reconnect = undefined
  const socket = current
  tearDown()
  socket?.close()
  state.value = 'idle'
}

/** Sends a request and returns the server's reply. Rejects with a `SocketError`. */
export async function socketRequest<T = unknown>(type: ClientMessageType, payload: object): Promise<T> {
  if (!socketReady.value || current?.readyState !== WebSocket.OPEN)
    throw new SocketError('offline', '连接不可用')
  return (await pending.add(send(type, payload))) as T
}

/** Sends a message without waiting for a reply. Without an open connection, the message is dropped. */
export function socketSend(type: ClientMessageType, payload: object): void {
  send(type, payload)
}

/** Calls the listener for every frame except replies, in the order of arrival. Returns a function that ends this. */
export function onSocketMessage(listener: (frame: ServerFrame) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
