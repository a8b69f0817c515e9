import type { Server } from 'node:http'
import { WebSocketServer, type WebSocket } from 'ws'
import { MEDIA_PATH, type MediaServer } from '../../media'
import { readOutgoing } from '../domains/chat/routes'
import type { Chat } from '../domains/chat/service'
import { announcePresence } from '../domains/person'
import type { Voice } from '../domains/rooms/voice'
import { loginOf } from '../http/authenticate'
import { Reply } from '../http/call'
import type { Faults } from '../http/faults'
import { Refusal, refuse } from '../http/refusal'
import type { World } from '../world'
import type { User } from '../world/people'
import type { Connection, Frame } from './hub'

type Payload = Record<string, unknown>
type Request = (user: User, payload: Payload, connection: Connection) => unknown

/** A client's frame. `path` is its type, so that faults can be ordered for it like for a route. */
interface Asked {
  method: 'WS'
  path: string
  id: string
  type: string
  payload: Payload
}

const AUTH_TIME = 10_000
const TRY_AGAIN_LATER = 1013

function parse(text: string): Asked | null {
  try {
    const { id, type, payload } = JSON.parse(text) as Payload
    if (typeof id !== 'string' || typeof type !== 'string') return null
    const read = typeof payload === 'object' && payload ? (payload as Payload) : {}
    return { method: 'WS', path: type, id, type, payload: read }
  } catch {
    return null
  }
}

const optional = (value: unknown) => (typeof value === 'number' ? value : undefined)

/** Serves the realtime service at /ws, and passes connections to the media server on. */
export function serveSocket(
  server: Server,
  scheme: 'http' | 'https',
  world: World,
  chat: Chat,
  voice: Voice,
  media: MediaServer,
  faults: Faults,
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
    const connection = { socket, userId: found.user.id, onlineId, origin, preview: 0, stalled: null }
    hub.add(connection)
    return connection
  }

  function refused(id: string, error: unknown): Frame {
    if (!(error instanceof Refusal)) world.log(`failed: ${error instanceof Error ? error.stack : error}`)
    const { code, message, fields } =
      error instanceof Refusal ? error : { code: 'internal', message: '服务器开小差了', fields: undefined }
    return { type: 'resp', id, ok: false, error: { code, message, fields } }
  }

  async function work(connection: Connection, { id, type, payload }: Asked): Promise<Frame | void> {
    if (type === 'ctl.ping') return { type: 'ctl.pong', id }
    const session = logins.online.get(connection.userId)
    if (session) session.seenAt = world.clock.now()
    const user = world.user(connection.userId)
    if (!user) return
    const notice = notices[type]
    if (!notice) {
      const request = requests[type] ?? (() => refuse(400, 'type_unknown', '不支持的请求'))
      return { type: 'resp', id, ok: true, payload: (await request(user, payload, connection)) ?? {} }
    }
    try {
      notice(user, payload)
    } catch {
      // The client expects no answer. An error only means that the user has left the room or chat by now.
    }
  }

  async function receive(connection: Connection, frame: Asked) {
    let answer: Frame | void
    try {
      const trouble = faults.strike(frame)
      // An `await` without a promise would also delay the work, so that frames that arrive together could get mixed up.
      if (trouble instanceof Promise) await trouble
      if (trouble instanceof Reply) return connection.socket.send(trouble.body)
      answer = await work(connection, frame)
    } catch (error) {
      answer = refused(frame.id, error)
    }
    if (answer && (await faults.letsReplyThrough(frame))) hub.send(connection, answer)
  }

  sockets.on('connection', (socket: WebSocket, origin: string) => {
    let connection: Connection | null = null
    const patience = setTimeout(() => socket.close(4003, ''), AUTH_TIME).unref()

    async function admit(frame: Asked) {
      clearTimeout(patience)
      try {
        const trouble = faults.strike(frame)
        if (trouble instanceof Promise) await trouble
        if (trouble instanceof Reply) return socket.send(trouble.body)
      } catch {
        return socket.close(TRY_AGAIN_LATER)
      }
      if (socket.readyState !== socket.OPEN) return
      connection = authenticate(socket, frame.payload, origin)
      if (!connection) return
      const { userId } = connection
      if (await faults.letsReplyThrough(frame))
        hub.send(connection, { type: 'ctl.ready', subs: [`user:${userId}`] })
      announcePresence(world, userId)
    }

    socket.on('message', (data) => {
      const frame = parse(String(data))
      if (!frame) return
      if (connection) void receive(connection, frame)
      else if (frame.type === 'ctl.auth') void admit(frame)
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
