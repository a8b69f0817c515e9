type Kind = 'challenge' | 'redeem'

/** The time limit of a call in milliseconds, for all its attempts together. */
const budgets: Record<Kind, number> = { challenge: 22_000, redeem: 11_000 }
const ATTEMPT_MS = 11_000
const RETRIES = 2
const MAX_PAUSE_MS = 1000
const SKEW_MS = 1000
const DAY_MS = 86_400_000
const retryStatuses = [408, 429, 500, 502, 503, 504]

/** Addresses of captcha services, with a slash at the end. Calls to anywhere else pass through untouched. */
export const captchaEndpoints = new Set<string>()

/** A failed call to the captcha service. Error reports are grouped by `code`. */
class CaptchaFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly status?: number,
  ) {
    super(message)
  }
}

function kindOf({ origin, pathname }: URL): Kind | undefined {
  const [, base, kind] = /^(.*\/)(challenge|redeem)$/.exec(pathname) ?? []
  return captchaEndpoints.has(`${origin}${base}`) ? (kind as Kind) : undefined
}

/** Returns a signal that aborts after `duration` ms, or earlier if the caller's signal aborts. */
function timeoutSignal(duration: number, caller?: AbortSignal | null) {
  const timeout = new AbortController()
  const reason = new DOMException('signal timed out', 'TimeoutError')
  const timer = setTimeout(() => timeout.abort(reason), duration)
  return {
    signal: caller ? AbortSignal.any([timeout.signal, caller]) : timeout.signal,
    timeoutReason: () => (timeout.signal.aborted ? reason : undefined),
    dispose: () => clearTimeout(timer),
  }
}

/** Waits for `duration` ms, or until the caller's signal aborts. */
const wait = (duration: number, caller?: AbortSignal | null) =>
  new Promise((resolve) => timeoutSignal(duration, caller).signal.addEventListener('abort', resolve))

/** Converts the expiry to this machine's clock. The widget compares the two, and this clock may be wrong. */
function correctExpiry(body: Record<string, unknown>, serverDate: string | null, elapsed: number) {
  const { expires } = body
  const expiry =
    typeof expires === 'string' || typeof expires === 'number' ? new Date(expires).getTime() : NaN
  const serverTime = Date.parse(serverDate ?? '')
  const synced = Number.isFinite(serverTime)
  const left = synced ? expiry - serverTime - elapsed - SKEW_MS : expiry - Date.now()
  if (!(left > 0 && left < DAY_MS)) throw new CaptchaFailure('invalid_expires', 'Invalid expiration time')
  return synced ? { ...body, expires: new Date(Date.now() + left).toISOString() } : body
}

async function readBody(response: Response, kind: Kind): Promise<Record<string, unknown>> {
  const unreadable =
    kind === 'challenge'
      ? new CaptchaFailure('challenge_parse_error', 'Failed to parse challenge response from server')
      : new CaptchaFailure('redeem_failed', 'Failed to parse server response')
  const body: unknown = await response.json().catch((error) => {
    throw error instanceof SyntaxError ? unreadable : error
  })
  if (typeof body !== 'object' || body === null || Array.isArray(body)) throw unreadable
  return body as Record<string, unknown>
}

function pauseBefore(retry: number, response?: Response): number {
  const after = response?.headers.get('Retry-After')
  const asked = after ? Number(after) * 1000 || Date.parse(after) - Date.now() : 0
  return Math.max(200 * 2 ** retry, asked || 0)
}

/**
 * Wraps the `fetch` that the captcha widget uses. Both of its calls get a time limit, and each failure gets a code. A
 * challenge is requested again after a temporary failure.
 */
export const captchaFetch =
  (inner: typeof fetch): typeof fetch =>
  async (input, init) => {
    const request = input instanceof Request ? input : undefined
    const kind = kindOf(new URL(request?.url ?? String(input), location.href))
    if (!kind) return inner(input, init)
    const caller = init?.signal ?? request?.signal
    const deadline = performance.now() + budgets[kind]

    for (let retry = 0; ; retry += 1) {
      caller?.throwIfAborted()
      const began = performance.now()
      const left = Math.trunc(deadline - began)
      if (left <= 0) throw new CaptchaFailure(`${kind}_budget_timeout`, 'signal timed out')
      const { signal, timeoutReason, dispose } = timeoutSignal(Math.min(ATTEMPT_MS, left), caller)
      let response: Response | undefined
      try {
        response = await inner(input, { ...init, signal })
        signal.throwIfAborted()
        const { status, statusText } = response
        if (!response.ok) {
          void response.body?.cancel().catch(() => {})
          throw new CaptchaFailure(`${kind}_http_${status}`, 'Failed to fetch', status)
        }
        let body = await readBody(response, kind)
        if (kind === 'redeem' && body.success === true) {
          body = correctExpiry(body, response.headers.get('Date'), performance.now() - began)
        }
        const headers = new Headers(response.headers)
        headers.delete('content-length')
        headers.delete('content-encoding')
        return new Response(JSON.stringify(body), { status, statusText, headers })
      } catch (error) {
        caller?.throwIfAborted()
        const timeout =
          timeoutReason() ??
          (error instanceof DOMException && error.name === 'TimeoutError' ? error : undefined)
        const failure = timeout
          ? new CaptchaFailure(
              `${kind}_${response ? 'body' : 'headers'}_timeout`,
              timeout.message,
              response?.status,
            )
          : error
        const passing =
          timeout ||
          error instanceof TypeError ||
          retryStatuses.includes((error as CaptchaFailure).status ?? 0)
        const pause = pauseBefore(retry, response)
        const inTime = pause <= MAX_PAUSE_MS && performance.now() + pause < deadline
        // A solution can be redeemed only once. The failed call may have redeemed it, so it isn't sent again.
        if (kind === 'redeem' || retry === RETRIES || !passing || !inTime) throw failure
        await wait(pause, caller)
      } finally {
        dispose()
      }
    }
  }
