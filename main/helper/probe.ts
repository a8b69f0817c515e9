import { errorCodeOf } from '../diagnostics/error-code'
import { HelperClient } from './client'
import { missingMethods, type HelperAddress, type HelperHello } from './protocol'

/** Goes into diagnostic reports as it is. */
export interface HelperProbeRecord {
  schema_version: 1
  observed_at: string
  budget_ms: number
  expected_version?: string
  status: 'available' | 'unavailable' | 'unknown'
  reason: string
  protocol_version?: number
  platform?: string
  version?: string
  missing_method_count?: number
  missing_methods?: string[]
  error_code?: string
  captured_at: string
  elapsed_ms: number
}

interface Expected {
  version?: string
  platform: NodeJS.Platform
}

type Verdict = Pick<HelperProbeRecord, 'status' | 'reason'> & Partial<HelperProbeRecord>

const PLATFORMS = ['win32', 'darwin', 'linux']
const BUILD = /^[\w.+-]{1,64}$/

function judge(hello: HelperHello, expected: Expected): Pick<HelperProbeRecord, 'status' | 'reason'> {
  if (hello.version !== 1) return { status: 'unavailable', reason: 'protocol_mismatch' }
  if (hello.platform !== expected.platform) return { status: 'unavailable', reason: 'platform_mismatch' }
  if (missingMethods(hello).length > 0) return { status: 'unavailable', reason: 'methods_missing' }
  if (!expected.version) return { status: 'unknown', reason: 'expected_version_missing' }
  if (hello.build !== expected.version) return { status: 'unavailable', reason: 'build_mismatch' }
  return { status: 'available', reason: 'hello_verified' }
}

function details(hello: HelperHello): Partial<HelperProbeRecord> {
  const missing = missingMethods(hello)
  return {
    protocol_version: hello.version,
    ...(PLATFORMS.includes(hello.platform) && { platform: hello.platform }),
    ...(BUILD.test(hello.build) && { version: hello.build }),
    missing_method_count: missing.length,
    missing_methods: missing,
  }
}

const FAILURES: Record<string, Verdict> = {
  MALFORMED_HELLO: { status: 'unavailable', reason: 'malformed_hello' },
  ETIMEDOUT: { status: 'unknown', reason: 'probe_timeout' },
  ENOENT: { status: 'unavailable', reason: 'endpoint_missing' },
  ECONNREFUSED: { status: 'unavailable', reason: 'connection_refused' },
  EACCES: { status: 'unknown', reason: 'permission_denied' },
  EPERM: { status: 'unknown', reason: 'permission_denied' },
}

function explain(error: unknown): Verdict {
  const code = errorCodeOf(error)
  if (typeof code !== 'string') return { status: 'unknown', reason: 'probe_failed' }
  const known = FAILURES[code] ?? { status: 'unknown', reason: 'probe_failed' }
  return code === 'MALFORMED_HELLO' ? known : { ...known, error_code: code }
}

/** Whether a helper of the right kind answers, asked over a connection of its own. Never rejects. */
export async function probeHelper(
  address: HelperAddress,
  expected: Expected,
  budget = 1200,
): Promise<HelperProbeRecord> {
  const startedAt = performance.now()
  const observedAt = new Date().toISOString()
  const client = new HelperClient()
  const attempt = client
    .open(address, { purpose: 'diagnostics', budget })
    .then((hello): Verdict => ({ ...judge(hello, expected), ...details(hello) }), explain)
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<Verdict>((resolve) => {
    timer = setTimeout(() => resolve({ status: 'unknown', reason: 'probe_timeout' }), budget)
  })
  const verdict = await Promise.race([attempt, timeout])
  clearTimeout(timer)
  client.close()
  return {
    schema_version: 1,
    observed_at: observedAt,
    budget_ms: budget,
    ...(expected.version && { expected_version: expected.version }),
    ...verdict,
    captured_at: new Date().toISOString(),
    elapsed_ms: Math.max(performance.now() - startedAt, 0),
  }
}
