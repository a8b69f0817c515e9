import { randomUUID } from 'node:crypto'
import { uptime } from 'node:os'
import type { ProcessRunner } from '../../system/process-runner'
import { statEvidence, type Evidence } from './file-evidence'
import { launchdPrint, type DaemonIdentity, type LaunchdRecord } from './launchd'
import { macDeepSnapshot, type MacReadonlySnapshot } from './mac-deep-snapshot'
import { launchdUnifiedLog } from './unified-log'

const STATES = ['not_registered', 'enabled', 'requires_approval', 'not_found']
const SAMPLE_PAUSE = 30_000
const SAMPLE_RETENTION = 1_800_000
const MAX_SAMPLES = 16

interface Machine {
  platform: NodeJS.Platform
  resourceDir: () => string
  identity: DaemonIdentity
  /** Where the helper listens. */
  socket: string
  /** Returns the daemon's registration status as a number. Null if the native module isn't loaded. */
  daemonStatus: (() => number) | null
  run: ProcessRunner
}

interface PreUnregisterSample {
  operation_id: string
  phase: 'before_unregister'
  observed_at: string
  captured_at: string
  client_pid: number
  system_uptime_seconds: number
  smappservice: Record<string, unknown>
  launchd: LaunchdRecord
}

const isSettled = ({ status }: Evidence) => status === 'present' || status === 'missing'

export type MacEvidence = ReturnType<typeof createMacEvidence>

/** Looks at the launch daemon from outside, without changing anything. */
export function createMacEvidence({ platform, resourceDir, identity, socket, daemonStatus, run }: Machine) {
  const samples: PreUnregisterSample[] = []
  let sampling: Promise<void> | null = null
  let lastSampleAt = -Infinity

  function smAppServiceStatus(): Evidence {
    if (!daemonStatus) return { status: 'unavailable', reason: 'native_module_unavailable' }
    try {
      const code = daemonStatus()
      const state = STATES[code]
      return state ? { status: 'present', state_code: code, state } : { status: 'decode_failed' }
    } catch {
      return { status: 'unavailable', reason: 'native_query_failed' }
    }
  }

  async function takeSample(operationId: string) {
    const observedAt = new Date().toISOString()
    const smappservice = smAppServiceStatus()
    const launchd = await launchdPrint(resourceDir(), identity, AbortSignal.timeout(1200), run)
    samples.push({
      operation_id: operationId,
      phase: 'before_unregister',
      observed_at: observedAt,
      captured_at: new Date().toISOString(),
      client_pid: process.pid,
      system_uptime_seconds: Math.floor(uptime()),
      smappservice,
      launchd,
    })
    if (samples.length > MAX_SAMPLES) samples.shift()
  }

  const preUnregisterSamples = (): PreUnregisterSample[] =>
    structuredClone(
      samples.filter(({ observed_at }) => Date.now() - Date.parse(observed_at) <= SAMPLE_RETENTION),
    )

  async function macReadonlySnapshot(signal: AbortSignal): Promise<MacReadonlySnapshot> {
    if (platform !== 'darwin') return { status: 'unsupported' }
    if (signal.aborted) return { status: 'cancelled' }
    const observedAt = new Date().toISOString()
    const smappservice = smAppServiceStatus()
    const [launchd, socketState] = await Promise.all([
      launchdPrint(resourceDir(), identity, signal, run),
      statEvidence(socket, signal),
    ])
    const isWhole = smappservice.status === 'present' && isSettled(launchd) && isSettled(socketState)
    return {
      status: signal.aborted ? 'cancelled' : isWhole ? 'present' : 'partial',
      source: 'macos_readonly',
      collection_id: randomUUID(),
      observed_at: observedAt,
      captured_at: new Date().toISOString(),
      client_pid: process.pid,
      system_uptime_seconds: Math.floor(uptime()),
      scope: 'current_product_variant_non_atomic',
      service_label: identity.label,
      smappservice,
      launchd,
      socket: socketState,
    }
  }

  return {
    /** Records the daemon's state. Must be called before an unregistration, after which launchd knows nothing of it. */
    macPreUnregisterSample(operationId: string): Promise<void> {
      if (platform !== 'darwin') return Promise.resolve()
      if (sampling) return sampling
      if (performance.now() - lastSampleAt < SAMPLE_PAUSE) return Promise.resolve()
      lastSampleAt = performance.now()
      sampling = takeSample(operationId)
        .catch(() => {})
        .finally(() => {
          sampling = null
        })
      return sampling
    },

    preUnregisterSamples,
    macReadonlySnapshot,

    /** What the system wrote about the daemon in the last `seconds`. */
    launchdUnifiedLog: async (seconds: number, signal: AbortSignal): Promise<Evidence> =>
      platform === 'darwin'
        ? launchdUnifiedLog(resourceDir(), identity, seconds, signal, run)
        : { status: 'unsupported' },

    /** Collects everything that can be found out without changing anything. It takes seconds, so it is for reports. */
    async macDeepSnapshot(signal: AbortSignal): Promise<Evidence> {
      if (platform !== 'darwin') return { status: 'unsupported' }
      if (signal.aborted) return { status: 'cancelled' }
      const app = { resourceDir: resourceDir(), identity, run }
      return {
        ...(await macDeepSnapshot(app, macReadonlySnapshot, signal)),
        boundaries: preUnregisterSamples(),
      }
    },
  }
}
