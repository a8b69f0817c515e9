/*
 * Acts as a client of the platform, over HTTP and over the socket. `enter` logs in, makes up an
 * online id and reports it. `connect` needs that id together with the token, so it can take what
 * `enter` returned. An error status doesn't throw: callers read it from the answer.
 */
import { randomUUID } from 'node:crypto'
import { WebSocket } from 'ws'
import type { DemoAccount, Platform } from './index'

type Json = Record<string, unknown>

interface Answer<T> {
  status: number
  headers: Headers
  body: T
}

/** Returns a function that calls the API as a client does. */
export function apiClient({ port }: Platform, credentials: Record<string, string> = {}) {
  return async function call<T = Json>(
    route: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Answer<T>> {
    // `POST /orders` gives the method `POST` and the path `/orders`. A space inside the path would
    // cut off the rest.
    const [method, path] = route.split(' ')
    const response = await fetch(`http://127.0.0.1:${port}/api/v1${path}`, {
      method,
      headers: { 'Content-Type': 'application/json', ...credentials, ...headers },
      body: body === undefined ? undefined : JSON.stringify(body),
    })
    // Read as text first, because an empty reply isn't JSON and gives an undefined body. Other
    // text that isn't JSON rejects with a `SyntaxError`, whatever the status.
    const text = await response.text()
    return { status: response.status, headers: response.headers, body: text ? JSON.parse(text) : undefined }
  }
}

/** Signs an account in by password and brings it online. */
export async function enter(platform: Platform, { name, password }: DemoAccount) {
  const login = await apiClient(platform)<{ token: string }>('POST /auth/login/password', {
    account: name,
    password,
  })
  const { token } = login.body
  // One id for the whole session: it goes into the header of later calls, the body of the request
  // below and the socket's `ctl.auth`.
  const onlineId = randomUUID()
  const call = apiClient(platform, {
    Authorization: `Bearer ${token}`,
    'X-Client-Online': onlineId,
    'X-Overlay-Backends': 'zivevu',
  })
  const online = await call<{ error?: { code: string; fields: Record<string, string> } }>(
    'POST /auth/client-online',
    { id: onlineId },
  )
  return { token, onlineId, call, online }
}

/** Opens a socket, sends its credentials and keeps all frames that it receives. */
export function connect({ port }: Platform, { token, onlineId }: { token: string; onlineId: string }) {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/ws`)
  const frames: Json[] = []
  const send = (type: string, payload: Json, id: string = randomUUID()) =>
    socket.send(JSON.stringify({ id, type, payload }))
  // Sent as soon as the socket opens. `send` throws while it is still connecting, so callers have
  // to wait before they send more.
  socket.on('open', () => send('ctl.auth', { token, online_id: onlineId }))
  socket.on('message', (data) => frames.push(JSON.parse(String(data))))
  const closed = new Promise<{ code: number; reason: string }>((resolve) =>
    socket.on('close', (code, reason) => resolve({ code, reason: String(reason) })),
  )
  return {
    send,
    closed,
    close: () => socket.close(),
    /** The frames of one type so far. */
    of: (type: string) => frames.filter((frame) => frame.type === type),
  }
}
