import type { SocketResponse } from '@vostrala/ws-protocol'

export class SocketError extends Error {
  override name = 'SocketError'
  constructor(
    readonly code: string,
    message: string,
    /** The server's message for each refused field. */
    readonly fields?: Record<string, string>,
  ) {
    super(message)
  }
}

const ANSWER_MS = 15_000

interface Waiting {
  since: number
  timer: ReturnType<typeof setTimeout>
  resolve: (payload: unknown) => void
  reject: (error: SocketError) => void
}

/** The requests that wait for their reply, by client message id. */
export class PendingRequests {
  private readonly waiting = new Map<string, Waiting>()

  constructor(private readonly onUnanswered: () => void) {}

  add(id: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.waiting.delete(id)
        reject(new SocketError('request_timeout', '服务端没有及时响应，请重试'))
        this.onUnanswered()
      }, ANSWER_MS)
      this.waiting.set(id, { since: Date.now(), timer, resolve, reject })
    })
  }

  /** Returns when the request was sent. Undefined if no request with this id is waiting. */
  since(id: string): number | undefined {
    return this.waiting.get(id)?.since
  }

  settle({ id, ok, payload, error }: SocketResponse): void {
    const request = this.take(id)
    if (ok) request?.resolve(payload)
    else
      request?.reject(new SocketError(error?.code ?? 'unknown', error?.message ?? '请求失败', error?.fields))
  }

  failAll(error: SocketError): void {
    for (const id of this.waiting.keys()) this.take(id)?.reject(error)
  }

  private take(id: string): Waiting | undefined {
    const request = this.waiting.get(id)
    clearTimeout(request?.timer)
    this.waiting.delete(id)
    return request
  }
}
