import { connect, type Socket } from 'node:net'
import { isRecord, isText } from '../ipc/read'
import {
  missingMethods,
  readHello,
  type HelperAddress,
  type HelperEvent,
  type HelperHello,
  type HelperMethod,
  type HelperPurpose,
  type HelperRequest,
  type HelperResponse,
} from './protocol'

interface PendingCall {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
}

type Listener = (payload?: unknown) => void

const DIAL_TIMEOUT = 3000
const CALL_TIMEOUT = 20_000
const MAX_BUFFER = 1_048_576

const failure = (message: string, code?: string) => Object.assign(new Error(message), code && { code })

/** A connection to the helper service. Both sides send one JSON object per line. It can be opened again and again. */
export class HelperClient {
  #listeners: Map<string, Listener>
  #socket: Socket | null = null
  #cancelDial: (() => void) | null = null
  #hello: HelperHello | null = null
  #pending = new Map<number, PendingCall>()
  #lastId = 0
  #buffer = ''

  /** Each listener has the name of an event from the helper. `closed` is called whenever a connection ends. */
  constructor(listeners: Record<string, Listener> = {}) {
    this.#listeners = new Map(Object.entries(listeners))
  }

  info = () => this.#hello

  connected = () => this.#hello !== null

  tooOld = () => this.#hello !== null && missingMethods(this.#hello).length > 0

  /** Whether the connected helper knows this method. */
  offers = (method: HelperMethod) => this.#hello?.methods.includes(method) === true

  async open(
    address: HelperAddress,
    options: { purpose?: HelperPurpose; budget?: number } = {},
  ): Promise<HelperHello> {
    const { purpose, budget } = options
    this.close()
    const deadline = budget === undefined ? null : performance.now() + budget
    const timeLeft = (limit: number) =>
      deadline === null ? limit : Math.max(Math.min(deadline - performance.now(), limit), 1)
    const socket = await this.#dial(address.endpoint, timeLeft(DIAL_TIMEOUT))
    try {
      const params = {
        version: 1,
        ...(address.token && { token: address.token }),
        ...(purpose && { purpose }),
      }
      const hello = readHello(await this.call('Hello', params, timeLeft(CALL_TIMEOUT)))
      if (this.#socket !== socket) throw failure('helper 连接断开')
      if (!hello) throw failure('helper 的握手内容无效', 'MALFORMED_HELLO')
      this.#hello = hello
      return hello
    } catch (error) {
      // A later call of `open` may have its own connection by now, which must stay.
      if (this.#socket === socket) this.#teardown()
      throw error
    }
  }

  call(method: HelperMethod, params?: object, timeout = CALL_TIMEOUT): Promise<unknown> {
    const socket = this.#socket
    if (!socket) return Promise.reject(failure('helper 没连上'))
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#pending.delete(id)
        reject(failure(`helper 的 ${method} 超时`, 'ETIMEDOUT'))
      }, timeout)
      this.#pending.set(id, { resolve, reject, timer })
      const request: HelperRequest = { id, method, params }
      socket.write(`${JSON.stringify(request)}\n`, (error) => {
        if (error) this.#take(id)?.reject(error)
      })
    })
  }

  close = () => {
    this.#cancelDial?.()
    this.#socket?.end()
    this.#teardown()
  }

  #dial(endpoint: string, timeout: number): Promise<Socket> {
    return new Promise((resolve, reject) => {
      const socket = connect({ path: endpoint })
      const giveUp = (error: Error) => {
        clearTimeout(timer)
        this.#cancelDial = null
        socket.removeAllListeners().on('error', () => {})
        socket.destroy()
        reject(error)
      }
      const timer = setTimeout(() => giveUp(failure('连 helper 超时', 'ETIMEDOUT')), timeout)
      this.#cancelDial = () => giveUp(failure('helper 连接断开'))
      socket.once('error', giveUp)
      socket.once('connect', () => {
        clearTimeout(timer)
        this.#cancelDial = null
        this.#socket = socket
        const lost = () => this.#socket === socket && this.#teardown()
        socket.removeAllListeners('error').on('error', lost).on('close', lost)
        // With an encoding set, a character that arrives in two pieces is still read correctly.
        socket.setEncoding('utf8').setNoDelay(true)
        socket.on('data', (text: string) => this.#socket === socket && this.#receive(text))
        resolve(socket)
      })
    })
  }

  #receive(text: string) {
    this.#buffer += text
    if (this.#buffer.length > MAX_BUFFER) return this.#teardown()
    const lines = this.#buffer.split('\n')
    this.#buffer = lines.pop()!
    for (const line of lines) if (line.trim()) this.#handle(line)
  }

  #handle(line: string) {
    let frame: unknown
    try {
      frame = JSON.parse(line)
    } catch {
      return
    }
    if (!isRecord(frame)) return
    const { event, payload, id, result, error } = frame as Partial<HelperEvent & HelperResponse>
    if (isText(event)) return this.#listeners.get(event)?.(payload)
    const call = this.#take(id ?? 0)
    if (error) call?.reject(failure(error.message ?? String(error)))
    else call?.resolve(result)
  }

  #take(id: number): PendingCall | undefined {
    const call = this.#pending.get(id)
    this.#pending.delete(id)
    clearTimeout(call?.timer)
    return call
  }

  #teardown() {
    if (!this.#socket) return
    this.#socket.removeAllListeners().on('error', () => {})
    this.#socket.destroy()
    this.#socket = null
    this.#hello = null
    this.#buffer = ''
    for (const id of this.#pending.keys()) this.#take(id)?.reject(failure('helper 连接断开'))
    this.#listeners.get('closed')?.()
  }
}
