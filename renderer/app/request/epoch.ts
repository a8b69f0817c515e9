/** Nothing came back. What the browser itself says of that is English and no help to a user. */
export class ConnectionError extends Error {
  override name = 'ConnectionError'
}

/** Raised by every change of the token; whoever waited across a change drops what arrives. */
export let requestEpoch = 0

const inFlight = new Set<AbortController>()

const accountSwitched = () => new DOMException('账号已切换', 'AbortError')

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

/**
 * One fetch that ends with the account it was made for, and with its time if it has a limit. The reply's body is
 * already here when it returns.
 */
export async function guardedFetch(
  url: string,
  { signal: caller, ...init }: RequestInit = {},
  limitMs?: number,
): Promise<Response> {
  const epoch = requestEpoch
  const controller = new AbortController()
  const signals = [controller.signal]
  if (caller) signals.push(caller)
  if (limitMs) signals.push(AbortSignal.timeout(limitMs))
  const signal = AbortSignal.any(signals)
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
    if (!signal.aborted) throw new ConnectionError('网络连接失败，请检查网络后重试', { cause: error })
    const { reason } = signal as { reason: unknown }
    if (reason instanceof DOMException && reason.name === 'TimeoutError')
      throw new ConnectionError('服务端没有及时响应，请重试')
    throw reason
  } finally {
    inFlight.delete(controller)
  }
}
