import type { OverlayFinding } from '../../bridge/records/overlay'
import type { RepairResult } from '../../bridge/records/repair'
import { errorCodeOf } from '../system/error-code'
import { readFindings } from './findings'
import type { Installation } from './installation'
import type { HelperLink } from './link'
import type { OverlayHost } from './overlay-host'

interface Deps {
  link: HelperLink
  installation: Installation
  ensure: (activate: boolean) => Promise<boolean>
  unavailable: () => OverlayFinding
  repairService: () => Promise<RepairResult>
  /** Whether the client may repair the helper without being asked by the user. */
  repairsItself: boolean
}

const SATISFY_TIMEOUT = 60_000
const NEEDS_APPROVAL = 'needs_system_approval'

/** Prepares this machine for a room's network: connects to the helper, which then sets up what the network requires. */
export function createPreparation(deps: Deps) {
  const { link, installation, ensure, unavailable } = deps
  let preparationProgress: ((text: string) => void) | null = null
  let preparationCancelled = false
  /** True after a repair: the administrator prompt must not return each time the room tries to connect again. */
  let repairTried = false
  /** Why the last automatic repair has failed. Shown until another repair, another room or a working service. */
  let failedRepair: OverlayFinding | null = null
  /** The requirements that the helper can't meet until the user has allowed it. Null if there are none. */
  let awaitingApproval: Record<string, unknown> | null = null

  function forgetRepair() {
    repairTried = false
    failedRepair = null
  }

  const diagnose: OverlayHost['diagnose'] = async (requirements) =>
    (await ensure(false))
      ? readFindings(await link.client.call('Diagnose', { requirements }))
      : [unavailable()]

  /** Connects to the helper, after a repair if necessary. Returns null, or the reason why no helper answers. */
  async function reachHelper(onProgress: (text: string) => void): Promise<OverlayFinding | null> {
    onProgress('正在连接组网服务')
    if (await ensure(true)) return null
    if (!deps.repairsItself || preparationCancelled || repairTried || link.windowsReinstallRequired)
      return failedRepair ?? unavailable()
    onProgress('正在修复组网服务')
    repairTried = true
    const { ok, message = unavailable().message } = await deps.repairService()
    failedRepair = ok ? null : { code: 'helper_unavailable', severity: 'error', message, fixable: true }
    return failedRepair ?? ((await ensure(true)) ? null : unavailable())
  }

  const host = {
    /** Called if the target changes or a repair begins. Ends the wait for the service; prevents automatic repairs. */
    cancelPreparation(isAskedFor = false) {
      preparationCancelled = true
      if (isAskedFor) forgetRepair()
      installation.cancelWait?.()
    },

    async satisfy(requirements, onProgress) {
      preparationCancelled = false
      preparationProgress = onProgress
      try {
        const obstacle = await reachHelper(onProgress)
        if (obstacle) return [obstacle]
        onProgress('正在检查本机网络环境')
        const findings = await link.client.call('Satisfy', { requirements }, SATISFY_TIMEOUT).then(
          (reply) => {
            // The service works. If it fails later, the room may start another repair.
            forgetRepair()
            return readFindings(reply)
          },
          // The service accepts connections but hangs. The user gets the finding that has the repair button.
          (error: unknown) => (errorCodeOf(error) === 'ETIMEDOUT' ? [unavailable()] : Promise.reject(error)),
        )
        awaitingApproval = findings.some(({ code }) => code === NEEDS_APPROVAL) ? requirements : null
        return findings
      } finally {
        if (preparationProgress === onProgress) preparationProgress = null
      }
    },

    diagnose,

    /** Whether the room still waits for the user's approval. Called every 2 s, so it must not change anything. */
    async approvalPending() {
      if (installation.approvalPending?.()) return true
      if (!awaitingApproval) return false
      // If the helper is gone, the room must not wait: only its next try starts the helper or reports it as missing.
      return diagnose(awaitingApproval).then(
        (findings) => findings.some(({ code }) => code === NEEDS_APPROVAL),
        // No answer counts as a missing approval. Otherwise the room would report a failed join at every step.
        () => true,
      )
    },
  } satisfies Partial<OverlayHost>

  return {
    host,
    /** Called with each status text of the helper while it prepares the machine. */
    onProgress: (text: string) => preparationProgress?.(text),
    /** Called when the user starts a repair. If it fails, the room doesn't start the next one by itself. */
    noteRepair() {
      forgetRepair()
      repairTried = true
    },
  }
}
