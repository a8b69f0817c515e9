/** The server's own form of a failure. */
export interface ApiErrorEnvelope {
  error?: { code?: string; message?: string; fields?: Record<string, string> }
}

const DAY = 86_400_000

function retryTime(header: string | null, now: number): number {
  if (!header) return 0
  const seconds = Number(header)
  const at = Number.isFinite(seconds) && seconds >= 0 ? now + seconds * 1000 : Date.parse(header)
  return Number.isFinite(at) ? Math.min(Math.max(at, now), now + DAY) : 0
}

/** A gateway answers in the server's place, and has no words for the user. */
const gatewayTexts: Record<number, string> = {
  502: '服务端暂时无法访问，请稍后重试',
  503: '服务端暂时无法访问，请稍后重试',
  504: '服务端没有及时响应，请重试',
}

/** Every HTTP failure in the page. */
export class ApiError extends Error {
  override name = 'ApiError'
  readonly code: string
  readonly fields?: Record<string, string>
  /** Milliseconds since the epoch; 0 unless the server said when to come back. */
  readonly retryAt: number

  constructor(
    readonly status: number,
    envelope: ApiErrorEnvelope = {},
    retryAfter: string | null = null,
  ) {
    super(envelope.error?.message ?? gatewayTexts[status] ?? `请求失败（HTTP ${status}）`)
    this.code = envelope.error?.code ?? 'unknown'
    this.fields = envelope.error?.fields
    this.retryAt = status === 429 || status === 503 ? retryTime(retryAfter, Date.now()) : 0
  }
}

/** A reply that says yes but doesn't hold what it must. */
export const invalidResponse = (status = 200) =>
  new ApiError(status, { error: { code: 'invalid_response', message: '接口响应缺少数据' } })
