import type { Server } from 'node:http'
import { WebSocketServer, type WebSocket } from 'ws'
import { MEDIA_PATH, type MediaServer } from '../../media'
import { readOutgoing } from '../domains/chat/routes'
import type { Chat } from '../domains/chat/service'
import { announcePresence } from '../domains/person'
import type { Voice } from '../domains/rooms/voice'
import { loginOf } from '../http/authenticate'
import { Refusal, refuse } from '../http/refusal'
import type { World } from '../world'
import type { User } from '../world/people'
import type { Connection } from './hub'

type Payload = Record<string, unknown>
type Request = (user: User, payload: Payload, connection: Connection) => unknown

const AUTH_TIME = 10_000

function parse(text: string): { id: string; type: string; payload: Payload } | null {
  try {
    const { id, type, payload } = JSON.parse(text) as Payload
    if (typeof id !== 'string' || typeof type !== 'string') return null
    return { id, type, payload: typeof payload === 'object' && payload ? (payload as Payload) : {} }
  } catch {
    return null
  }
}

const optional = (value: unknown) => (typeof value === 'number' ? value : undefined)

/** The realtime service at /ws, and the way to the media server. */
export function serveSocket(
  server: Server,
  scheme: 'http' | 'https',
  world: World,
  chat: Chat,
  voice: Voice,
  media: MediaServer,
) {
  const { hub, logins } = world
  const sockets = new WebSocketServer({ noServer: true })

  const requests: Record<string, Request> = {
    'act.conv.list': (user, { since }) => chat.list(user, typeof since === 'string' ? since : '', null),
    'act.conv.history': (user, { conversation_id, after_seq, before_seq, limit }) =>
      chat.history(user, Number(conversation_id), {
        after: optional(after_seq),
        before: optional(before_seq),
        limit: optional(limit),
      }),
    'act.message.send': (user, payload) =>
      chat.send(user, Number(payload.conversation_id), readOutgoing(payload)),
    'act.conv.read': (user, { conversation_id, seq }) => {
      chat.read(user, Number(conversation_id), Number(seq))
    },
    'act.message.revoke': (user, { message_id }) => chat.revoke(user, Number(message_id)),
    'ctl.club.preview': (_user, { conversation_id }, connection) => {
      connection.preview = Number(conversation_id) || 0
    },
  }

  /** Messages that expect no answer. */
  const notices: Record<string, (user: User, payload: Payload) => void> = {
    'rt.conv.typing': (user, { conversation_id }) => chat.typing(user, Number(conversation_id)),
    'rt.room.voice.state': (user, payload) => voice.update(user, payload),
  }

  function authenticate(socket: WebSocket, payload: Payload, origin: string): Connection | null {
    const token = String(payload.token ?? '')
    const onlineId = String(payload.online_id ?? '')
    const found = loginOf(world, token)
    if (!found) {
      socket.close(4003, logins.revocation(token) ?? '')
      return null
    }
    if (logins.online.get(found.user.id)?.id !== onlineId) {
      socket.close(4001, 'not the current client')
      return null
    }
    const connection = { socket, userId: found.user.id, onlineId, origin, preview: 0 }
    hub.add(connection)
    hub.send(connection, { type: 'ctl.ready', subs: [`user:${found.user.id}`] })
    announcePresence(world, found.user.id)
    return connection
  }

  async function respond(connection: Connection, id: string, request: Request, payload: Payload) {
    const user = world.user(connection.userId)
    if (!user) return
    try {
      const result = (await request(user, payload, connection)) ?? {}
      hub.send(connection, { type: 'resp', id, ok: true, payload: result })
    } catch (error) {
      if (!(error instanceof Refusal)) world.log(`failed: ${error instanceof Error ? error.stack : error}`)
      const { code, message, fields } =
        error instanceof Refusal ? error : { code: 'internal', message: '服务器开小差了', fields: undefined }
      hub.send(connection, { type: 'resp', id, ok: false, error: { code, message, fields } })
    }
  }

  function receive(connection: Connection, { id, type, payload }: NonNullable<ReturnType<typeof parse>>) {
    if (type === 'ctl.ping') return hub.send(connection, { type: 'ctl.pong', id })
    const session = logins.online.get(connection.userId)
    if (session) session.seenAt = world.clock.now()
    const notice = notices[type]
    const user = world.user(connection.userId)
    if (!notice) {
      const unknown: Request = () => refuse(400, 'type_unknown', '不支持的请求')
      return void respond(connection, id, requests[type] ?? unknown, payload)
    }
    try {
      if (user) notice(user, payload)
    } catch {
      // Nobody waits for an answer, and what was left behind (a room, a chat) is no news.
    }
  }

  sockets.on('connection', (socket: WebSocket, origin: string) => {
    let connection: Connection | null = null
    const patience = setTimeout(() => socket.close(4003, ''), AUTH_TIME).unref()
    socket.on('message', (data) => {
      const frame = parse(String(data))
      if (!frame) return
      if (connection) return receive(connection, frame)
      if (frame.type !== 'ctl.auth') return
      clearTimeout(patience)
      connection = authenticate(socket, frame.payload, origin)
    })
    socket.on('close', () => {
      clearTimeout(patience)
      if (!connection) return
      hub.remove(connection)
      announcePresence(world, connection.userId)
    })
    socket.on('error', () => socket.terminate())
  })

  server.on('upgrade', (request, stream, head) => {
    const { pathname } = new URL(request.url ?? '/', 'http://localhost')
    if (pathname.startsWith(`${MEDIA_PATH}/`)) return void media.upgrade(request, stream, head)
    if (pathname !== '/ws' || world.settings.refuseSockets) return void stream.destroy()
    const origin = `${scheme}://${request.headers.host ?? 'localhost'}`
    sockets.handleUpgrade(request, stream, head, (socket) => sockets.emit('connection', socket, origin))
  })
}
