/** Raised by every change of the token. Code that has waited for an answer drops it if this number has changed. */
export let requestEpoch = 0

const inFlight = new Set<AbortController>()

export const accountSwitched = () => new DOMException('账号已切换', 'AbortError')

export function checkEpoch(epoch: number): void {
  if (epoch !== requestEpoch) throw accountSwitched()
}

/** Aborts every running request of the old account. */
export function startNextEpoch(): void {
  requestEpoch += 1
  const reason = accountSwitched()
  for (const controller of inFlight) controller.abort(reason)
  inFlight.clear()
}

/** Thrown if no answer came within the time limit. */
export class NoAnswerError extends Error {
  override name = 'NoAnswerError'
  constructor() {
    super('服务端没有及时响应，请重试')
  }
}

/** Thrown if the request or its answer got lost. */
export class ConnectionError extends Error {
  override name = 'ConnectionError'
  constructor(cause: unknown) {
    // Views show this message to the user, and the browser's own message is English.
    super('网络连接失败，请检查网络后重试', { cause })
  }
}

/** How long a server may be silent. On a slow line, each part of an answer that arrives restarts this time. */
const SILENCE_MS = 30_000

/** A `fetch` that is aborted when the account changes. It resolves when the whole body has arrived. */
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
