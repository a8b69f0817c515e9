/*
 * Runs programs whose failure the caller can live with, and keeps a bounded tally of the failures.
 * A run yields its output, or its error is reduced to a short code and counted under the probe's
 * name and that code. Failures noticed elsewhere can enter the same tally directly. The tally
 * belongs to one call of the factory, so separate calls share nothing.
 */
import type { ProcessRunner } from './process-runner'

interface OptionalProbeFailure {
  probe: string
  code: string
  count: number
  first_at: string
  last_at: string
}

const MAX_FAILURES = 32
const SYSTEM_CODES = new Set([
  'EPERM',
  'EACCES',
  'ENOENT',
  'ENOEXEC',
  'EAGAIN',
  'EMFILE',
  'ENFILE',
  'ENOMEM',
  'EIO',
  'ETIMEDOUT',
  'ERR_CHILD_PROCESS_STDIO_MAXBUFFER',
  'ERR_INVALID_ARG_TYPE',
  'ERR_INVALID_ARG_VALUE',
])

function classify(error: unknown): string {
  // `null` can't be destructured, so it is read as an empty object and ends as UNKNOWN.
  const { code, killed } = (error ?? {}) as { code?: unknown; killed?: unknown }
  // A listed code wins over `killed`. An exit code such as 3 is a number, so it only counts
  // further down.
  if (typeof code === 'string' && SYSTEM_CODES.has(code)) return code
  if (killed === true) return 'TERMINATED'
  return typeof code === 'number' ? 'EXIT_NONZERO' : 'UNKNOWN'
}

export type OptionalProbes = ReturnType<typeof createOptionalProbes>

/** Runs programs for facts about the machine that the client can do without, and remembers which ones failed. */
export function createOptionalProbes(run: ProcessRunner) {
  const failures = new Map<string, OptionalProbeFailure>()

  function recordProbeFailure(probe: string, error: unknown) {
    const code = classify(error)
    const key = `${probe}:${code}`
    const at = new Date().toISOString()
    const known = failures.get(key)
    if (known) {
      known.count = Math.min(known.count + 1, Number.MAX_SAFE_INTEGER)
      known.last_at = at
    } else if (failures.size < MAX_FAILURES) {
      // Only a new kind is logged. Once 32 kinds are known, further ones are dropped silently,
      // while known ones still count.
      failures.set(key, { probe, code, count: 1, first_at: at, last_at: at })
      console.warn('[optional-probe] 探测失败，已降级', probe, code)
    }
  }

  return {
    recordProbeFailure,

    /** Returns the program's output, or an empty string after any failure. */
    async runOptionalProbe(probe: string, file: string, args: string[]): Promise<string> {
      const { error, stdout } = await run(file, args, { timeout: 3000 })
      if (!error) return stdout
      recordProbeFailure(probe, error)
      return ''
    },

    // Hands out copies, so that a caller can't change the counters.
    optionalProbeFailures: (): OptionalProbeFailure[] =>
      [...failures.values()].map((failure) => ({ ...failure })),
  }
}
