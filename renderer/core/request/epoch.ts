/** Raised by every change of the token; whoever waited across a change drops what arrives. */
export let requestEpoch = 0

const inFlight = new Set<AbortController>()

export const accountSwitched = () => new DOMException('账号已切换', 'AbortError')

export function checkEpoch(epoch: number): void {
  if (epoch !== requestEpoch) throw accountSwitched()
}

/** Ends every running request of the old account. */
export function startNextEpoch(): void {
  requestEpoch += 1
  const reason = accountSwitched()
  for (const controller of inFlight) controller.abort(reason)
  inFlight.clear()
}

/** Nothing came for as long as the caller was willing to wait. */
export class NoAnswerError extends Error {
  override name = 'NoAnswerError'
  constructor() {
    super('服务端没有及时响应，请重试')
  }
}

/** The request or its answer got lost on the way. */
export class ConnectionError extends Error {
  override name = 'ConnectionError'
  constructor(cause: unknown) {
    // Views show a failure's message, and the browser's own is English.
    super('网络连接失败，请检查网络后重试', { cause })
  }
}

/** How long a server may be silent. A slow line isn't: each part of an answer that arrives starts the wait anew. */
const SILENCE_MS = 30_000

/** One fetch that ends with the account it was made for. The reply's body is already here when it returns. */
export async function guardedFetch(
  url: string,
  init: RequestInit = {},
  silenceMs = SILENCE_MS,
): Promise<Response> {
  const epoch = requestEpoch
  const controller = new AbortController()
  const signal = init.signal ? AbortSignal.any([controller.signal, init.signal]) : controller.signal
  let limit: ReturnType<typeof setTimeout> | undefined
  const heard = () => {
    clearTimeout(limit)
    limit = setTimeout(() => controller.abort(new NoAnswerError()), silenceMs)
  }
  inFlight.add(controller)
  try {
    signal.throwIfAborted()
    heard()
    const reply = await fetch(url, { ...init, signal })
    heard()
    signal.throwIfAborted()
    const body = await readBody(reply, heard)
    signal.throwIfAborted()
    const { status, statusText, headers } = reply
    return new Response([204, 205, 304].includes(status) ? null : body, { status, statusText, headers })
  } catch (error) {
    checkEpoch(epoch)
    signal.throwIfAborted()
    throw new ConnectionError(error)
  } finally {
    clearTimeout(limit)
    inFlight.delete(controller)
  }
}

async function readBody({ body }: Response, heard: () => void): Promise<Blob> {
  const parts: Uint8Array<ArrayBuffer>[] = []
  const reader = body?.getReader()
  for (let part = await reader?.read(); part && !part.done; part = await reader?.read()) {
    heard()
    parts.push(part.value)
  }
  return new Blob(parts)
}
