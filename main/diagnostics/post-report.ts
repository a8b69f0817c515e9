import type { OnlineSession } from '../../bridge'
import { limitedSignal } from '../system/time-limit'
import type { Fields } from './shapes'

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

/** A report for the platform, which is sent compressed. Reports that don't examine the machine leave parts empty. */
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
  /** Whether the account that the report belongs to is still signed in. */
  isCurrent: () => boolean
  limitMs: number
  fetch: Fetch
}

const OWNER_CHECK_MS = 100

/**
 * Sends a compressed report and returns the platform's answer. `reply` is null if the answer isn't JSON. Rejects when
 * the time is up, or as soon as the account has changed: a report must never be sent for another account.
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
      // A redirect would send the whole report and its session to another host.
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
