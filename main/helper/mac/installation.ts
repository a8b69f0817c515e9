import { createForeignInstallation, type Installation } from '../installation'
import type { HelperLink } from '../link'
import { createMacConnect, RETRY_PAUSE } from './connect'
import { createMacDaemon, type DaemonDeps } from './daemon'
import { createMacRepair } from './repair'
import { DaemonStatus, missingSmAppService, type SmAppService } from './sm-app-service'

type Deps = Omit<DaemonDeps, 'service'> & {
  /** Null when the native module could not be loaded: the client then only connects. */
  service: SmAppService | null
}

export function createMacInstallation(link: HelperLink, { service, ...deps }: Deps): Installation {
  link.isMacDaemon = service !== null
  const mac = createMacDaemon(link, { service: service ?? missingSmAppService, ...deps })
  const repairMacService = createMacRepair(link, mac, deps)
  return {
    doConnect: service ? createMacConnect(link, mac, deps) : createForeignInstallation(link).doConnect,

    async repair(connecting, onProgress) {
      const startedAt = performance.now()
      const result = await repairMacService(connecting, onProgress)
      if (result.ok) return result
      link.client.close()
      mac.daemonRetryAt = mac.daemonApproval ? -Infinity : deps.clock.now() + RETRY_PAUSE
      const outcome = result.timedOut ? 'timed_out' : 'failed'
      deps.lifecycle.recordHelperLifecycle('repair_finished', startedAt, outcome, undefined, result)
      return result
    },

    blockedBy: () =>
      mac.daemonApproval
        ? {
            code: 'needs_system_approval',
            severity: 'error',
            message: '请在系统设置 → 通用 → 登录项与扩展中允许「沃斯拉」后台服务',
            fixable: false,
          }
        : null,

    approvalPending: () => mac.readDaemonStatus() === DaemonStatus.RequiresApproval,

    isEnabled: () => mac.readDaemonStatus() === DaemonStatus.Enabled,
  }
}
