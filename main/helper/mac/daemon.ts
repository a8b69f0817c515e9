import { randomUUID } from 'node:crypto'
import type { RepairStage } from '../../../bridge/records/repair'
import type { Clock } from '../../system/clock'
import type { MacEvidence } from '../evidence/mac-evidence'
import type { RepairProgress } from '../installation'
import type { HelperLifecycle } from '../lifecycle'
import type { HelperLink } from '../link'
import type { HelperRegistration } from './registration'
import { DaemonStatus, type NativeResult, type SmAppService } from './sm-app-service'

export interface DaemonDeps {
  service: SmAppService
  plistName: string
  /** Remembers the registered daemon files. Missing in development, where these files change with every build. */
  registration?: HelperRegistration
  evidence: Pick<MacEvidence, 'macPreUnregisterSample' | 'macReadonlySnapshot'>
  lifecycle: HelperLifecycle
  clock: Clock
}

type InstallOutcome =
  | { ok: true; operationId: string }
  | { ok: false; operationId: string; stage: RepairStage; errorCode?: number | string; timedOut?: true }

const SM_DOMAIN = 'SMAppServiceErrorDomain'
const UNREGISTER_LIMIT = 15_000
const EX_CONFIG_LIMIT = 8000
const REGISTER_DELAYS = [0, 300, 1000, 2000]
/** Error codes after which another attempt would fail in the same way. */
const FINAL_CODES = [3, 4, 5, 8, 9, 10, 11]

export type MacDaemon = ReturnType<typeof createMacDaemon>

/** The launch daemon that macOS runs out of the app's own bundle. */
export function createMacDaemon(link: HelperLink, deps: DaemonDeps) {
  const { service, plistName, registration, evidence, lifecycle, clock } = deps
  const record = lifecycle.recordHelperLifecycle

  const mac = {
    /** The system waits for the user to allow the daemon. */
    daemonApproval: false,
    /** The daemon files of this very app were registered in this run. */
    bundledDaemonRegistered: false,
    /** Before this time no new registration is tried. */
    daemonRetryAt: -Infinity,
    /** The running unregistration. If the system is slow, it goes on after the operation that has started it. */
    unregistering: null as { operationId: string; done: Promise<NativeResult> } | null,

    readDaemonStatus(): number {
      const startedAt = performance.now()
      const status = service.daemonStatus(plistName)
      record('daemon_status', startedAt, 'observed', { status })
      if (mac.daemonApproval && status === DaemonStatus.Enabled) mac.daemonRetryAt = -Infinity
      mac.daemonApproval = status === DaemonStatus.RequiresApproval
      return status
    },

    async confirmRegistration() {
      const startedAt = performance.now()
      try {
        await registration?.confirm()
      } catch (error) {
        record('daemon_register', startedAt, 'record_write_failed', error)
      }
    },

    /** Whether launchd can't start the daemon because of an error in its configuration. */
    async failsToSpawn(limit: number): Promise<boolean> {
      const { launchd } = await evidence.macReadonlySnapshot(AbortSignal.timeout(limit))
      return (
        launchd?.status === 'present' &&
        launchd.state === 'spawn scheduled' &&
        launchd.last_exit_code === 78 &&
        (launchd.runs === 1 || launchd.penalty_box === true) &&
        launchd.pid === undefined
      )
    },

    async installDaemon(
      unregisterFirst: boolean,
      operationId: string = randomUUID(),
      onProgress?: RepairProgress,
    ): Promise<InstallOutcome> {
      mac.bundledDaemonRegistered = false
      if (unregisterFirst && link.client.connected()) {
        const startedAt = performance.now()
        await link.client
          .call('StopOverlay', undefined, 2000)
          .catch((error: unknown) =>
            record('daemon_unregister', startedAt, 'cleanup_failed', error, { operationId }),
          )
      }
      link.client.close()
      const refusal = unregisterFirst ? await unregister(operationId, onProgress) : null
      return refusal ?? register(operationId, onProgress)
    },
  }

  async function beginUnregister(operationId: string): Promise<NativeResult> {
    await evidence.macPreUnregisterSample(operationId)
    return service.unregisterDaemonAsync(plistName)
  }

  function isAccepted({ errorDomain, errorCode }: NativeResult): boolean {
    if (errorDomain !== SM_DOMAIN) return false
    if (errorCode === 6) return true
    if (errorCode !== 1) return false
    const status = mac.readDaemonStatus()
    return status === DaemonStatus.NotRegistered || status === DaemonStatus.NotFound
  }

  /** Unregisters the daemon. Returns null if a new registration can follow, else the failure. */
  async function unregister(
    operationId: string,
    onProgress?: RepairProgress,
  ): Promise<InstallOutcome | null> {
    const stage = 'stop_existing_service'
    const startedAt = performance.now()
    onProgress?.({ operationId, stage, state: 'running' })
    // An earlier unregistration may still be running. A second one would only fail, so this waits for the first.
    mac.unregistering ??= {
      operationId,
      done: beginUnregister(operationId).catch((error: object) => ({ ...error, ok: false })),
    }
    const current = mac.unregistering
    const waiting = new AbortController()
    const result = await Promise.race([
      current.done,
      clock.pause(UNREGISTER_LIMIT, waiting.signal).then(() => null),
    ])
    waiting.abort()
    if (!result) {
      record('daemon_unregister', startedAt, 'timed_out', undefined, { operationId: current.operationId })
      onProgress?.({ operationId, stage, state: 'failed' })
      return { ok: false, operationId, stage, timedOut: true }
    }
    mac.unregistering = null
    record('daemon_unregister', startedAt, result.ok ? 'completed' : 'failed', result, {
      operationId: current.operationId,
    })
    if (!result.ok && !isAccepted(result)) {
      onProgress?.({ operationId, stage, state: 'failed', errorCode: result.errorCode })
      return { ok: false, operationId, stage, errorCode: result.errorCode }
    }
    // Waits until launchd has forgotten the failing daemon. Otherwise it would delay the starts of the new one, too.
    const deadline = clock.now() + EX_CONFIG_LIMIT
    while (clock.now() < deadline && (await mac.failsToSpawn(1200)))
      await clock.pause(Math.min(400, Math.max(deadline - clock.now(), 0)))
    onProgress?.({ operationId, stage, state: 'succeeded' })
    return null
  }

  async function register(operationId: string, onProgress?: RepairProgress): Promise<InstallOutcome> {
    const stage = 'create_service'
    const fail = (errorCode?: number | string, native?: number): InstallOutcome => {
      onProgress?.({ operationId, stage, state: 'failed', errorCode: native })
      return { ok: false, operationId, stage, errorCode }
    }
    onProgress?.({ operationId, stage, state: 'running' })
    let result: NativeResult = { ok: false }
    for (const delay of REGISTER_DELAYS) {
      await clock.pause(delay)
      const startedAt = performance.now()
      try {
        result = { status: DaemonStatus.NotFound, ...service.registerDaemon(plistName) }
      } catch (error) {
        record('daemon_register', startedAt, 'failed', error, { operationId })
        return fail('NATIVE_CALL_FAILED')
      }
      mac.daemonApproval = result.status === DaemonStatus.RequiresApproval
      const outcome = mac.daemonApproval ? 'requires_approval' : result.ok ? 'completed' : 'failed'
      record('daemon_register', startedAt, outcome, result, { operationId })
      if (result.ok || mac.daemonApproval) {
        mac.bundledDaemonRegistered = true
        await registration
          ?.registered()
          .catch((error: unknown) =>
            record('daemon_register', startedAt, 'pending_record_write_failed', error, { operationId }),
          )
        if (mac.daemonApproval) return fail('REQUIRES_APPROVAL', result.errorCode)
        onProgress?.({ operationId, stage, state: 'succeeded' })
        return { ok: true, operationId }
      }
      if (result.errorDomain === SM_DOMAIN && FINAL_CODES.includes(result.errorCode ?? 0)) break
    }
    return fail(result.errorCode, result.errorCode)
  }

  return mac
}
