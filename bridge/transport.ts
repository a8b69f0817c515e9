import type { PushChannel, RequestChannel, SendChannel } from './channels'

/** The part of the shell's message transport that a bridge needs. */
export interface Transport {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (event: unknown, payload: unknown) => void): unknown
  removeListener(channel: string, listener: (event: unknown, payload: unknown) => void): unknown
}

type AsyncCall<F> = F extends (...args: infer Args) => infer Reply ? (...args: Args) => Promise<Reply> : never

/** Returns the sentence with which a handler has refused, without the words that the shell puts before it. */
export function handlerText(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error)
  return text.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '')
}

export function createBinder(transport: Transport) {
  return {
    request<Call>(channel: RequestChannel<string, Call>): AsyncCall<Call> {
      const call = async (...args: unknown[]) => {
        try {
          return await transport.invoke(channel, ...args)
        } catch (error) {
          throw new Error(handlerText(error))
        }
      }
      return call as AsyncCall<Call>
    },
    send<Call>(channel: SendChannel<string, Call>): Call {
      return ((...args: unknown[]) => transport.send(channel, ...args)) as Call
    },
    /** Calls back with the payload alone; the transport's event never reaches the page. */
    subscribe<Payload>(channel: PushChannel<string, Payload>) {
      return (callback: (payload: Payload) => void): (() => void) => {
        const listener = (_event: unknown, payload: unknown) => callback(payload as Payload)
        transport.on(channel, listener)
        return () => void transport.removeListener(channel, listener)
      }
    },
  }
}
