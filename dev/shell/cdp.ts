import type { Readable, Writable } from 'node:stream'
import type { Protocol } from '../../node_modules/playwright-core/types/protocol'

export type { Protocol }
type Commands = Protocol.CommandParameters
type Replies = Protocol.CommandReturnValues
type Events = Protocol.Events

interface Message {
  id?: number
  sessionId?: string
  method?: keyof Events
  params?: never
  result?: never
  error?: { message: string }
}

/** Sends commands of the DevTools protocol to one page or to the browser itself, and receives their events. */
export interface Line {
  send<M extends keyof Commands>(method: M, params?: Commands[M]): Promise<Replies[M]>
  on<E extends keyof Events>(event: E, listener: (params: Events[E]) => void): void
}

export type Connection = ReturnType<typeof connect>

/** Speaks the protocol over the browser's two pipes. Each message is a JSON text that ends in a zero byte. */
export function connect(toBrowser: Writable, fromBrowser: Readable) {
  const waiting = new Map<
    number,
    { resolve(result: never): void; reject(error: Error): void; method: string }
  >()
  const listeners = new Map<string, Map<string, ((params: never) => void)[]>>()
  let sent = 0
  let closed = false
  let parts: Buffer[] = []

  function receive(message: Message) {
    if (message.id !== undefined) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`))
      else call?.resolve(message.result as never)
      return
    }
    const heard = listeners.get(message.sessionId ?? '')?.get(message.method!) ?? []
    // Listeners run in microtasks, where an error can't stop the reading. Replies do too, so messages keep their order.
    for (const listener of heard) queueMicrotask(() => listener(message.params as never))
  }

  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const text = parts.length === 1 ? parts[0]!.toString() : Buffer.concat(parts).toString()
      parts = []
      start = end + 1
      receive(JSON.parse(text) as Message)
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
  const end = () => {
    closed = true
    for (const call of waiting.values()) call.reject(new Error(`${call.method}: the browser is gone`))
    waiting.clear()
  }
  fromBrowser.on('close', end)
  // A write fails if the browser is just ending. Without a listener, this error would end our process.
  fromBrowser.on('error', end)
  toBrowser.on('error', end)

  function line(sessionId?: string): Line {
    return {
      send(method, params) {
        return new Promise((resolve, reject) => {
          if (closed) return reject(new Error(`${method}: the browser is gone`))
          const id = ++sent
          waiting.set(id, { resolve, reject, method })
          toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
        })
      },
      on(event, listener) {
        const key = sessionId ?? ''
        const own = listeners.get(key) ?? new Map<string, ((params: never) => void)[]>()
        listeners.set(key, own)
        own.set(event, [...(own.get(event) ?? []), listener as (params: never) => void])
      },
    }
  }

  return { browser: line(), page: line, forget: (sessionId: string) => void listeners.delete(sessionId) }
}
