import { errorCodeOf } from '../system/error-code'
import { HelperClient } from './client'
import { missingMethods, type HelperAddress, type HelperHello } from './protocol'

/** This record is copied into diagnostic reports unchanged. */
interface HelperProbeRecord {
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
const MALFORMED: Verdict = { status: 'unavailable', reason: 'malformed_hello' }

function judge(hello: HelperHello, expected: Expected): Verdict {
  if (hello.version !== 1) return { status: 'unavailable', reason: 'protocol_mismatch' }
  if (hello.platform !== expected.platform) return { status: 'unavailable', reason: 'platform_mismatch' }
  if (missingMethods(hello).length > 0) return { status: 'unavailable', reason: 'methods_missing' }
  if (!expected.version) return { status: 'unknown', reason: 'expected_version_missing' }
  if (hello.build !== expected.version) return { status: 'unavailable', reason: 'build_mismatch' }
  return { status: 'available', reason: 'hello_verified' }
}

function describe(hello: HelperHello, expected: Expected): Verdict {
  const { version, build, platform } = hello
  if (version === undefined || build === undefined || platform === undefined) return MALFORMED
  const missing = missingMethods(hello)
  return {
    ...judge(hello, expected),
    protocol_version: version,
    ...(PLATFORMS.includes(platform) && { platform }),
    ...(BUILD.test(build) && { version: build }),
    missing_method_count: missing.length,
    missing_methods: missing,
  }
}

const FAILURES: Record<string, Verdict> = {
  ETIMEDOUT: { status: 'unknown', reason: 'probe_timeout' },
  ENOENT: { status: 'unavailable', reason: 'endpoint_missing' },
  ECONNREFUSED: { status: 'unavailable', reason: 'connection_refused' },
  EACCES: { status: 'unknown', reason: 'permission_denied' },
  EPERM: { status: 'unknown', reason: 'permission_denied' },
}

function explain(error: unknown): Verdict {
  const code = errorCodeOf(error)
  if (code === 'MALFORMED_HELLO') return MALFORMED
  const failed: Verdict = { status: 'unknown', reason: 'probe_failed' }
  return typeof code === 'string' ? { ...(FAILURES[code] ?? failed), error_code: code } : failed
}

/** Checks over a new connection whether a helper answers that fits this client. Never rejects. */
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
    .then((hello) => describe(hello, expected), explain)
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
