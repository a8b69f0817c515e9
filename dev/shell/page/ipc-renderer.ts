import type { FromPage, Questions, ToPage } from './messages'

type Listener = (event: unknown, ...args: unknown[]) => void

/** Creates `ipcRenderer` for the client's bridge script, and `ask` for this shell's own scripts in the page. */
export function createIpcRenderer(post: (message: FromPage) => void) {
  const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>()
  const listeners = new Map<string, Listener[]>()
  let asked = 0

  function wait<T>(message: (id: number) => FromPage) {
    return new Promise<T>((resolve, reject) => {
      const id = ++asked
      // `post` throws if the arguments can't be cloned. Called later, it would leave such a call in `waiting`.
      post(message(id))
      waiting.set(id, { resolve, reject })
    })
  }

  function add(channel: string, listener: Listener) {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    return ipcRenderer
  }

  function remove(channel: string, listener: Listener) {
    const own = listeners.get(channel) ?? []
    const at = own.lastIndexOf(listener)
    if (at >= 0) listeners.set(channel, own.toSpliced(at, 1))
    return ipcRenderer
  }

  const ipcRenderer = {
    async invoke(channel: string, ...args: unknown[]) {
      try {
        return await wait<unknown>((id) => ({ type: 'invoke', id, channel, args }))
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
        throw new Error(`Error invoking remote method '${channel}': ${error.message}`)
      }
    },
    send: (channel: string, ...args: unknown[]) => post({ type: 'send', channel, args }),
    on: add,
    addListener: add,
    off: remove,
    removeListener: remove,
    once(channel: string, listener: Listener) {
      const single: Listener = (...args) => {
        remove(channel, single)
        listener(...args)
      }
      return add(channel, single)
    },
    removeAllListeners(channel?: string) {
      if (channel === undefined) listeners.clear()
      else listeners.delete(channel)
      return ipcRenderer
    },
  }

  return {
    ipcRenderer,
    ask: <Q extends keyof Questions>(question: Q, ...args: Parameters<Questions[Q]>) =>
      wait<ReturnType<Questions[Q]>>((id) => ({ type: 'ask', id, question, args })),
    receive(message: ToPage) {
      if (message.type === 'message') {
        const event = { sender: ipcRenderer, ports: [] }
        for (const listener of listeners.get(message.channel) ?? []) listener(event, ...message.args)
        return
      }
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error === undefined) call?.resolve(message.result as never)
      else call?.reject(new Refusal(message.error))
    },
  }
}

class Refusal extends Error {}
