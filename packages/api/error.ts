/** The body of an error reply from the server. */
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

/** Texts for errors from a gateway. It replies when the server can't, and sends no message for the user. */
const gatewayTexts: Record<number, string> = {
  502: '服务端暂时无法访问，请稍后重试',
  503: '服务端暂时无法访问，请稍后重试',
  504: '服务端没有及时响应，请重试',
}

/** The error of every failed HTTP request in the page. */
export class ApiError extends Error {
  override name = 'ApiError'
  readonly code: string
  readonly fields?: Record<string, string>
  /** When the request may be sent again, in milliseconds since the epoch. 0 if the server didn't say. */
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

/** Returns the error for a successful reply that lacks required data. */
export const invalidResponse = (status = 200) =>
  new ApiError(status, { error: { code: 'invalid_response', message: '接口响应缺少数据' } })
