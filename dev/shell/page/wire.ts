// The bridge script and the page run in two JavaScript worlds that share only the document's elements. They send each
// other events through one detached element. The browser clones the `detail` of an event on the way, and the answer is
// there when `dispatchEvent` returns. Functions and promises are sent as numbers and work again on the other side.

type Callable = (...args: unknown[]) => unknown
type Mark = { '\0function': number } | { '\0promise': number }
type Message =
  | { call: number; args: unknown[]; marked: boolean }
  | { answer: unknown; marked: boolean }
  | { failure: string }
  | { settled: number; value?: unknown; failure?: string; marked?: boolean }

const notCloned = 'An object could not be cloned.'

export function createWire(port: Element, here: string, there: string) {
  const functions: Callable[] = []
  const numbers = new WeakMap<Callable, number>()
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>()
  let promises = 0
  let reply: Message | null = null

  function packed(value: unknown): { value: unknown; marked: boolean } {
    let marked = false
    const open = new Set<object>()
    const mark = (entry: Mark) => {
      marked = true
      return entry
    }
    function pack(item: unknown): unknown {
      if (typeof item === 'function') return mark({ '\0function': number(item as Callable) })
      if (item instanceof Promise) return mark({ '\0promise': watch(item) })
      if (!isPlain(item) || open.has(item)) return item
      open.add(item)
      // The object is only copied if a part of it was replaced. Otherwise the browser clones the caller's own object,
      // and refuses what the shell refuses, too, above all reactive proxies.
      let copy: Record<string, unknown> | unknown[] | undefined
      for (const [key, entry] of Object.entries(item)) {
        const next = pack(entry)
        if (next === entry) continue
        copy ??= Array.isArray(item) ? [...(item as unknown[])] : { ...item }
        ;(copy as Record<string, unknown>)[key] = next
      }
      open.delete(item)
      return copy ?? item
    }
    return { value: pack(value), marked }
  }

  function unpack(value: unknown): unknown {
    if (!isPlain(value)) return value
    if ('\0function' in value) return remote(value['\0function'] as number)
    if ('\0promise' in value) return arrival(value['\0promise'] as number)
    for (const [key, entry] of Object.entries(value)) (value as Record<string, unknown>)[key] = unpack(entry)
    return value
  }

  function number(callable: Callable) {
    const known = numbers.get(callable) ?? functions.push(callable) - 1
    numbers.set(callable, known)
    return known
  }

  function remote(call: number): Callable {
    return (...args) => {
      const { value, marked } = packed(args)
      const got = ask({ call, args: value as unknown[], marked })
      if (got && 'answer' in got) return got.marked ? unpack(got.answer) : got.answer
      throw new Error(got && 'failure' in got ? got.failure : notCloned)
    }
  }

  function watch(promise: Promise<unknown>) {
    const settled = promises++
    promise.then(
      (result) => {
        const { value, marked } = packed(result)
        if (ask({ settled, value, marked })) post({ settled, failure: notCloned })
      },
      (error: unknown) => post({ settled, failure: messageOf(error) }),
    )
    return settled
  }

  const arrival = (id: number) => new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))

  function post(message: Message) {
    port.dispatchEvent(new CustomEvent(there, { detail: message }))
  }

  function ask(message: Message): Message | null {
    reply = null
    post(message)
    const got = reply
    reply = null
    return got
  }

  port.addEventListener(here, (event) => {
    const message = (event as CustomEvent<Message | null>).detail
    // The detail is null when the other world sent something that can't be cloned.
    if (message === null) post({ failure: notCloned })
    else if ('call' in message) post(run(message))
    else if ('settled' in message) settle(message)
    else reply = message
  })

  function run({ call, args, marked }: { call: number; args: unknown[]; marked: boolean }): Message {
    try {
      const result = packed(functions[call]!(...(marked ? (unpack(args) as unknown[]) : args)))
      return { answer: result.value, marked: result.marked }
    } catch (error) {
      return { failure: messageOf(error) }
    }
  }

  function settle(message: Extract<Message, { settled: number }>) {
    const promise = waiting.get(message.settled)
    waiting.delete(message.settled)
    if (message.failure !== undefined) promise?.reject(new Error(message.failure))
    else promise?.resolve(message.marked ? unpack(message.value) : message.value)
  }

  return {
    /** The first function that is served is the one that the other side can call as `first`. */
    serve: (callable: Callable) => void number(callable),
    first: remote(0),
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

function isPlain(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  if (Array.isArray(value)) return true
  const type: unknown = Object.getPrototypeOf(value)
  return type === Object.prototype || type === null
}
