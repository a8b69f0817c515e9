import type { OnlineSession } from '../../bridge'
import { limitedSignal } from '../system/time-limit'
import type { Fields } from './shapes'

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

/** What the platform gets, compressed. Reports that are made without a look at the machine leave parts of it empty. */
export interface DiagnosticReport {
  schema_version: 1
  report_id: string
  captured_at: string
  description: string
  host: Fields
  components: object[]
  network_history: Fields
  network_environment?: Fields
  helper: Fields
  warnings: unknown[]
}

interface PostOptions {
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
export async function postDiagnosticReport(bytes: Uint8Array<ArrayBuffer>, options: PostOptions) {
  const { apiOrigin, session, isCurrent, limitMs, fetch } = options
  const changed = new AbortController()
  const check = setInterval(() => {
    if (!isCurrent()) changed.abort()
  }, OWNER_CHECK_MS)
  try {
    const response = await fetch(`${apiOrigin}/api/v1/me/diagnostic-reports`, {
      method: 'POST',
      // Another host would get the whole report, and the session that it belongs to.
      redirect: 'error',
      headers: {
        Authorization: `Bearer ${session.token}`,
        'X-Client-Online': session.id,
        'Content-Type': 'application/gzip',
      },
      body: bytes,
      signal: limitedSignal(changed.signal, limitMs),
    })
    const reply: unknown = await response.json().catch(() => null)
    return { status: response.status, ok: response.ok, headers: response.headers, reply }
  } finally {
    clearInterval(check)
  }
}
