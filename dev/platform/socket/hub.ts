import type { Push } from '@vostrala/ws-protocol'
import type { WebSocket } from 'ws'
import { toWire } from '../http/wire'

export interface Frame {
  type: string
  [field: string]: unknown
}

/** One authenticated client. */
export interface Connection {
  socket: WebSocket
  userId: number
  onlineId: string
  origin: string
  /** The club channel that this client shows although its user isn't in the club. 0 if there is none. */
  preview: number
  /** Actions that wait while the socket is open but carries no data. Null while it works normally. */
  stalled: (() => void)[] | null
}

/** Knows which clients are connected at present, and sends them frames. */
export function createHub() {
  const connections = new Set<Connection>()
  const of = (userId: number) => [...connections].filter((connection) => connection.userId === userId)
  function act({ stalled }: Connection, deed: () => void) {
    if (stalled) stalled.push(deed)
    else deed()
  }
  const send = (connection: Connection, frame: Frame) =>
    act(connection, () => connection.socket.send(toWire(frame, connection.origin)))

  return {
    connections,
    add: (connection: Connection) => void connections.add(connection),
    remove: (connection: Connection) => void connections.delete(connection),
    isOnline: (userId: number) => of(userId).length > 0,
    /** Whether frames can pass between a client of the user and this service. */
    isHeard: (userId: number) => of(userId).some(({ stalled }) => !stalled),
    send,
    push(to: number | Iterable<number>, frame: Push) {
      for (const userId of typeof to === 'number' ? [to] : new Set(to)) {
        for (const connection of of(userId)) send(connection, frame)
      }
    },
    broadcast(frame: Push) {
      for (const connection of connections) send(connection, frame)
    },
    /** Closes the user's socket with this online id. Without an id, closes all sockets of the user. */
    close(userId: number, code: number, reason = '', onlineId?: string) {
      for (const connection of of(userId)) {
        if (onlineId !== undefined && connection.onlineId !== onlineId) continue
        act(connection, () => connection.socket.close(code, reason))
      }
    },
    /** Holds back all data on the open sockets, in both directions, while both ends believe that they work. */
    stall() {
      for (const connection of connections) {
        connection.stalled ??= []
        connection.socket.pause()
      }
    },
    /** Ends `stall`. The data that was held back arrives in order. */
    flow() {
      for (const connection of connections) {
        const deeds = connection.stalled ?? []
        connection.stalled = null
        connection.socket.resume()
        for (const deed of deeds) deed()
      }
    },
  }
}

export type Hub = ReturnType<typeof createHub>
