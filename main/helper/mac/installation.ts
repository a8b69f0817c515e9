import type { Installation } from '../installation'
import { createForeignInstallation } from '../installation'
import type { HelperLink } from '../link'
import { createMacConnect, RETRY_PAUSE } from './connect'
import { createMacDaemon, type DaemonDeps } from './daemon'
import { createMacRepair, macRepairFailure } from './repair'
import { DaemonStatus, type SmAppService } from './sm-app-service'

type Deps = Omit<DaemonDeps, 'service'> & {
  /** Null when the native module could not be loaded: the client then only connects. */
  service: SmAppService | null
}

export function createMacInstallation(link: HelperLink, { service, ...deps }: Deps): Installation {
  if (!service)
    return {
      ...createForeignInstallation(link),
      repair: async () =>
        macRepairFailure({ stage: 'verify_service', errorCode: 'NATIVE_MODULE_UNAVAILABLE' }),
    }

  link.isBundled = true
  const daemon = createMacDaemon(link, { service, ...deps })
  const repairMacService = createMacRepair(link, daemon, deps)
  return {
    connect: createMacConnect(link, daemon, deps),

    async repair(connecting, onProgress) {
      const startedAt = performance.now()
      const result = await repairMacService(connecting, onProgress)
      if (result.ok) return result
      link.client.close()
      daemon.retryAt = daemon.approvalPending ? -Infinity : deps.clock.now() + RETRY_PAUSE
      const outcome = result.timedOut ? 'timed_out' : 'failed'
      deps.lifecycle.recordHelperLifecycle('repair_finished', startedAt, outcome, undefined, result)
      return result
    },

    blockedBy: () =>
      daemon.approvalPending
        ? {
            code: 'needs_system_approval',
            severity: 'error',
            message: '请在系统设置 → 通用 → 登录项与扩展中允许「沃斯拉」后台服务',
            fixable: false,
          }
        : null,

    approvalPending: () => daemon.readStatus() === DaemonStatus.RequiresApproval,

    isEnabled: () => daemon.readStatus() === DaemonStatus.Enabled,
  }
}
