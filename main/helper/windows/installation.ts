import path from 'node:path'
import type { RepairResult } from '../../../bridge/records/repair'
import type { ServiceSnapshot } from '../../diagnostics/windows-service'
import type { Clock } from '../clock'
import type { Installation, RepairProgress } from '../installation'
import type { HelperLifecycle } from '../lifecycle'
import type { HelperLink } from '../link'
import { isInstallPathFailure } from './install-path'
import type { WindowsRepair } from './repair'
import { waitWindowsServiceStart } from './service-wait'

interface Deps {
  resourceDir: () => string
  service: string
  serviceState: (signal: AbortSignal) => Promise<ServiceSnapshot>
  repair: WindowsRepair
  lifecycle: HelperLifecycle
  clock: Clock
}

const WAIT_PAUSE = 120_000

/** A system service that the installer brought; the client can wait for it and have it repaired. */
export function createWindowsInstallation(link: HelperLink, deps: Deps): Installation {
  const { lifecycle, clock } = deps
  let retryAt = -Infinity
  let waiting: AbortController | null = null

  async function connect(activate: boolean, budget?: number): Promise<boolean> {
    if (link.client.connected() || (await link.tryOpen(budget))) return true
    if (!activate || link.incompatible || link.reinstallRequired || clock.now() < retryAt) return false
    retryAt = clock.now() + WAIT_PAUSE
    const wait = new AbortController()
    waiting = wait
    const connected = await waitWindowsServiceStart({
      service: deps.service,
      serviceState: deps.serviceState,
      connect: link.tryOpen,
      isCompatible: () => !link.incompatible,
      signal: wait.signal,
      clock,
    })
    if (wait.signal.aborted) retryAt = -Infinity
    if (waiting === wait) waiting = null
    return connected
  }

  async function shakeHands(result: RepairResult, startedAt: number, onProgress?: RepairProgress) {
    const operationId = result.operationId!
    const finish = (outcome: string, state: 'succeeded' | 'failed') => {
      lifecycle.recordHelperLifecycle('repair_finished', startedAt, outcome, undefined, result)
      onProgress?.({ operationId, stage: 'handshake', state })
    }
    onProgress?.({ operationId, stage: 'handshake', state: 'running' })
    if (!(await link.waitOpen())) {
      finish('handshake_failed', 'failed')
      const message = '组网服务已重新安装，但暂时连不上，请重启客户端后再试'
      return { ...result, ok: false, stage: 'handshake' as const, message }
    }
    if (link.outdated()) {
      finish('version_mismatch', 'failed')
      const message = '组网服务版本与客户端不一致，请重新安装客户端'
      return { ...result, ok: false, stage: 'version' as const, message }
    }
    finish('handshake_verified', 'succeeded')
    return result
  }

  return {
    connect,

    async repair(connecting, onProgress) {
      const startedAt = performance.now()
      lifecycle.recordHelperLifecycle('repair_started', startedAt, 'started')
      // A connect that still waits for the old service would fight over the connection later.
      waiting?.abort()
      link.client.close()
      await connecting
      link.client.close()
      const helper = path.join(deps.resourceDir(), 'vostrala-helper.exe')
      const result = await deps.repair(helper, onProgress)
      link.forgetHelper()
      const outcome = result.cancelled ? 'cancelled' : 'installer_failed'
      lifecycle.recordHelperLifecycle(
        'repair_finished',
        startedAt,
        result.ok ? 'installer_completed_pending_handshake' : outcome,
        undefined,
        result,
      )
      link.isRepairDeclined = result.cancelled === true
      if (isInstallPathFailure(result)) link.reinstallRequired = { ...result, operationId: undefined }
      return result.ok ? shakeHands(result, startedAt, onProgress) : result
    },

    blockedBy: () =>
      link.reinstallRequired?.message
        ? {
            code: 'helper_unavailable',
            severity: 'error',
            message: link.reinstallRequired.message,
            fixable: true,
          }
        : null,

    cancelWait: () => waiting?.abort(),
  }
}
