import { isRecord, isText } from '../ipc/read'
import { errorCodeOf, readErrorCode } from '../system/error-code'

/** One event in the helper's life, such as a connect or a repair. It is copied into diagnostic reports unchanged. */
export interface HelperLifecycleEvent {
  at: string
  stage: LifecycleStage
  elapsed_ms: number
  result: string
  error_code?: number | string
  error_domain?: string
  native_error_code?: number
  native_error_chain?: { domain: string; code: number }[]
  daemon_status?: number
  operation_id?: string
  repair_stage?: string
  exit_code?: number
  timed_out?: boolean
  /** How many equal events were merged into this one. Missing if there was only one. */
  count?: number
  first_at?: string
}

type LifecycleStage =
  | 'connect'
  | 'daemon_status'
  | 'daemon_register'
  | 'daemon_unregister'
  | 'core_stop'
  | 'repair_started'
  | 'repair_finished'

interface Options {
  errorCode?: unknown
  operationId?: string
  stage?: string
  exitCode?: unknown
  timedOut?: boolean
}

const FREQUENT: ReadonlySet<LifecycleStage> = new Set(['connect', 'daemon_status', 'core_stop'])
const MAX_FREQUENT = 32
const MAX_OTHERS = 64
const RETENTION = 1_800_000
const DOMAIN = /^[\w.-]{1,120}$/

const domain = (value: unknown) => (isText(value) && DOMAIN.test(value) ? value : undefined)
const integer = (value: unknown) => (Number.isSafeInteger(value) ? (value as number) : undefined)

function readChain(chain: unknown) {
  if (!Array.isArray(chain)) return undefined
  return chain.slice(0, 4).flatMap((link: unknown) => {
    const name = isRecord(link) ? domain(link.domain) : undefined
    const code = isRecord(link) ? integer(link.code) : undefined
    return name !== undefined && code !== undefined ? [{ domain: name, code }] : []
  })
}

/** Copies only codes and ids. A message could contain the user's name or a path. */
function describe(detail: unknown, options: Options): Partial<HelperLifecycleEvent> {
  const { status, errorDomain, errorCode, errorChain } = (detail ?? {}) as Record<string, unknown>
  const daemonStatus = integer(status)
  const { operationId, stage } = options
  const fields: Partial<HelperLifecycleEvent> = {
    error_code: readErrorCode(options.errorCode) ?? errorCodeOf(detail),
    error_domain: domain(errorDomain),
    native_error_code: integer(errorCode),
    native_error_chain: readChain(errorChain),
    daemon_status:
      daemonStatus !== undefined && daemonStatus >= 0 && daemonStatus <= 3 ? daemonStatus : undefined,
    operation_id: operationId && /^[a-f0-9-]{32,36}$/.test(operationId) ? operationId : undefined,
    repair_stage: stage && /^[a-z_]{1,40}$/.test(stage) ? stage : undefined,
    exit_code: integer(options.exitCode),
    timed_out: options.timedOut,
  }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}

export type HelperLifecycle = ReturnType<typeof createHelperLifecycle>

/** Remembers the latest connects, registrations, stops and repairs for diagnostic reports. */
export function createHelperLifecycle() {
  let ring: HelperLifecycleEvent[] = []
  const listeners = new Set<(event: HelperLifecycleEvent) => void>()

  /** Drops the oldest event of the same class, so that many connects in a row never push out a repair. */
  function trim(isFrequent: boolean, limit: number) {
    const same = ring.filter(({ stage }) => FREQUENT.has(stage) === isFrequent)
    if (same.length > limit) ring = ring.filter((event) => event !== same[0])
  }

  return {
    /** `startedAt` is a reading of `performance.now()`; `detail` an error or a native result. */
    recordHelperLifecycle(
      stage: LifecycleStage,
      startedAt: number,
      result: string,
      detail?: unknown,
      options: Options = {},
    ) {
      const event: HelperLifecycleEvent = {
        at: new Date().toISOString(),
        stage,
        elapsed_ms: Math.max(performance.now() - startedAt, 0),
        result,
        ...describe(detail, options),
      }
      const last = ring.at(-1)
      if (
        (stage === 'connect' || stage === 'daemon_status') &&
        last?.stage === stage &&
        last.result === result &&
        last.error_code === event.error_code &&
        last.daemon_status === event.daemon_status
      ) {
        last.first_at ??= last.at
        last.at = event.at
        last.count = (last.count ?? 1) + 1
        last.elapsed_ms = event.elapsed_ms
        return
      }
      ring.push(event)
      trim(true, MAX_FREQUENT)
      trim(false, MAX_OTHERS)
      if (stage === 'daemon_status' || stage === 'core_stop') return
      for (const listener of listeners) listener(structuredClone(event))
    },

    onHelperLifecycle(listener: (event: HelperLifecycleEvent) => void): () => void {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },

    /** The last 30 minutes, oldest first. */
    helperLifecycleHistory: (): HelperLifecycleEvent[] =>
      structuredClone(ring.filter(({ at }) => Date.now() - Date.parse(at) <= RETENTION)),
  }
}
