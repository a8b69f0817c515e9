import type { OnlineSession } from '../../bridge'

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

interface Delivery {
  apiOrigin: string
  session: OnlineSession
  /** Whether the report is still the signed-in account's own. */
  isCurrent: () => boolean
  limitMs: number
  fetch: Fetch
}

const OWNER_CHECK_MS = 100

/**
 * Sends a compressed report and reads the platform's reply; one without JSON gives null. Rejects when the time is up,
 * and as soon as the account has changed: nobody's report may travel under another's name.
 */
export async function postDiagnosticReport(bytes: Uint8Array<ArrayBuffer>, delivery: Delivery) {
  const { apiOrigin, session, isCurrent, limitMs, fetch } = delivery
  const changed = new AbortController()
  const check = setInterval(() => {
    if (!isCurrent()) changed.abort()
  }, OWNER_CHECK_MS)
  try {
    const response = await fetch(`${apiOrigin}/api/v1/me/diagnostic-reports`, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${session.token}`,
        'X-Client-Online': session.id,
        'Content-Type': 'application/gzip',
      },
      body: bytes,
      signal: AbortSignal.any([changed.signal, AbortSignal.timeout(limitMs)]),
    })
    const reply: unknown = await response.json().catch(() => null)
    return { status: response.status, ok: response.ok, headers: response.headers, reply }
  } finally {
    clearInterval(check)
  }
}
