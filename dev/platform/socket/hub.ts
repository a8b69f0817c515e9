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
  /** The club channel that this client looks at without belonging to it; 0 for none. */
  preview: number
}

/** Who is connected right now, and the way to reach them. */
export function createHub() {
  const connections = new Set<Connection>()
  const of = (userId: number) => [...connections].filter((connection) => connection.userId === userId)
  const send = (connection: Connection, frame: Frame) =>
    connection.socket.send(toWire(frame, connection.origin))

  return {
    connections,
    add: (connection: Connection) => void connections.add(connection),
    remove: (connection: Connection) => void connections.delete(connection),
    isOnline: (userId: number) => of(userId).length > 0,
    send,
    push(to: number | Iterable<number>, frame: Frame) {
      for (const userId of typeof to === 'number' ? [to] : new Set(to)) {
        for (const connection of of(userId)) send(connection, frame)
      }
    },
    broadcast(frame: Frame) {
      for (const connection of connections) send(connection, frame)
    },
    /** Without an online id, every socket of the user. */
    close(userId: number, code: number, reason = '', onlineId?: string) {
      for (const connection of of(userId)) {
        if (onlineId === undefined || connection.onlineId === onlineId) connection.socket.close(code, reason)
      }
    },
  }
}

export type Hub = ReturnType<typeof createHub>
