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

/** The server took longer than the caller had allowed it. */
export class NoAnswerError extends Error {
  override name = 'NoAnswerError'
  constructor() {
    super('服务端没有及时响应，请重试')
  }
}

/** One fetch that ends with the account it was made for. The reply's body is already here when it returns. */
export async function guardedFetch(url: string, init: RequestInit = {}, limitMs?: number): Promise<Response> {
  const epoch = requestEpoch
  const controller = new AbortController()
  const signal = init.signal ? AbortSignal.any([controller.signal, init.signal]) : controller.signal
  const limit = limitMs ? setTimeout(() => controller.abort(new NoAnswerError()), limitMs) : undefined
  inFlight.add(controller)
  try {
    signal.throwIfAborted()
    const reply = await fetch(url, { ...init, signal })
    signal.throwIfAborted()
    const bytes = await reply.arrayBuffer()
    signal.throwIfAborted()
    const { status, statusText, headers } = reply
    return new Response([204, 205, 304].includes(status) ? null : bytes, { status, statusText, headers })
  } catch (error) {
    checkEpoch(epoch)
    signal.throwIfAborted()
    // Views show a failure's message, and the browser's own is English.
    throw new Error('网络连接失败，请检查网络后重试', { cause: error })
  } finally {
    clearTimeout(limit)
    inFlight.delete(controller)
  }
}
