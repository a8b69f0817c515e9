import path from 'node:path'
import type { RepairResult } from '../../../bridge/records/repair'
import type { Clock } from '../../system/clock'
import type { WindowsServiceSnapshot } from '../evidence/windows-service'
import type { Installation, RepairProgress } from '../installation'
import type { HelperLifecycle } from '../lifecycle'
import type { HelperLink } from '../link'
import { isInstallPathFailure } from './install-path'
import type { WindowsRepair } from './repair'
import { waitWindowsServiceStart } from './service-wait'

interface Deps {
  resourceDir: () => string
  service: string
  serviceState: (signal: AbortSignal) => Promise<WindowsServiceSnapshot>
  repair: WindowsRepair
  lifecycle: HelperLifecycle
  clock: Clock
}

const WAIT_PAUSE = 120_000

/** On Windows, the installer sets up the helper as a service. The client can wait for its start and repair it. */
export function createWindowsInstallation(link: HelperLink, deps: Deps): Installation {
  const { lifecycle, clock } = deps
  let windowsStartupRetryAt = -Infinity
  let windowsStartup: AbortController | null = null

  async function doConnect(activate: boolean, budget?: number): Promise<boolean> {
    if (link.client.connected()) return true
    // Created before the first try, so that a cancellation during this try also prevents the wait for the service.
    windowsStartup = new AbortController()
    const { signal } = windowsStartup
    if (await link.tryOpen(budget)) return true
    if (!activate || link.incompatible || link.windowsReinstallRequired) return false
    if (clock.now() < windowsStartupRetryAt) return false
    windowsStartupRetryAt = clock.now() + WAIT_PAUSE
    const connected = await waitWindowsServiceStart({
      service: deps.service,
      serviceState: deps.serviceState,
      connect: link.tryOpen,
      isCompatible: () => !link.incompatible,
      signal,
      clock,
    })
    if (signal.aborted) windowsStartupRetryAt = -Infinity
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
    if (link.helperOutdated()) {
      finish('version_mismatch', 'failed')
      const message = '组网服务版本与客户端不一致，请重新安装客户端'
      return { ...result, ok: false, stage: 'version' as const, message }
    }
    finish('handshake_verified', 'succeeded')
    return result
  }

  return {
    doConnect,

    async repair(connecting, onProgress) {
      const startedAt = performance.now()
      lifecycle.recordHelperLifecycle('repair_started', startedAt, 'started')
      // A connect that still waits for the old service would disturb the connection to the new one.
      windowsStartup?.abort()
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
      if (isInstallPathFailure(result)) link.windowsReinstallRequired = { ...result, operationId: undefined }
      return result.ok ? shakeHands(result, startedAt, onProgress) : result
    },

    blockedBy: () =>
      link.windowsReinstallRequired?.message
        ? {
            code: 'helper_unavailable',
            severity: 'error',
            message: link.windowsReinstallRequired.message,
            fixable: true,
          }
        : null,

    cancelWait: () => windowsStartup?.abort(),
  }
}
