import type { OverlayFinding } from '../../bridge/records/overlay'
import type { RepairResult } from '../../bridge/records/repair'
import type { OverlayHost } from '../overlay/backend'
import { readFindings } from './findings'
import type { Installation } from './installation'
import type { HelperLink } from './link'

interface Deps {
  link: HelperLink
  installation: Installation
  ensure: (activate: boolean) => Promise<boolean>
  unavailable: () => OverlayFinding
  repairService: () => Promise<RepairResult>
  /** The helper may be repaired without being asked to. */
  repairsItself: boolean
}

const SATISFY_TIMEOUT = 60_000
const NEEDS_APPROVAL = 'needs_system_approval'

type Progress = (text: string) => void

/** Makes this machine ready for a room's network: a helper that answers, and what the lease asks of the system. */
export function createPreparation(deps: Deps) {
  const { link, installation, ensure, unavailable } = deps
  let current: { onProgress: Progress; cancel: () => void } | null = null
  /** What the helper itself could not do before the user allows it. */
  let awaitingApproval: Record<string, unknown> | null = null

  const diagnose: OverlayHost['diagnose'] = async (requirements) =>
    (await ensure(false))
      ? readFindings(await link.client.call('Diagnose', { requirements }))
      : [unavailable()]

  async function prepare(
    requirements: Record<string, unknown>,
    onProgress: Progress,
    cancelled: AbortSignal,
  ): Promise<OverlayFinding[]> {
    onProgress('正在连接组网服务')
    if (!(await ensure(true))) {
      const mayRepair = deps.repairsItself && !link.isRepairDeclined && !link.reinstallRequired
      if (!mayRepair || cancelled.aborted) return [unavailable()]
      onProgress('正在修复组网服务')
      const repaired = await deps.repairService()
      if (!repaired.ok) {
        const message = repaired.message ?? unavailable().message
        return [{ code: 'helper_unavailable', severity: 'error', message, fixable: !repaired.cancelled }]
      }
      if (!(await ensure(true))) return [unavailable()]
    }
    cancelled.throwIfAborted()
    onProgress('正在检查本机网络环境')
    const findings = readFindings(await link.client.call('Satisfy', { requirements }, SATISFY_TIMEOUT))
    awaitingApproval = findings.some(({ code }) => code === NEEDS_APPROVAL) ? requirements : null
    return findings
  }

  const host = {
    /** Whoever waits for the preparation goes on at once; what it has begun in the system ends by itself. */
    cancelPreparation() {
      link.isRepairDeclined = false
      current?.cancel()
      installation.cancelWait?.()
    },

    async satisfy(requirements, onProgress) {
      const cancelling = new AbortController()
      const cancelled = new Promise<OverlayFinding[]>((resolve) => {
        cancelling.signal.addEventListener('abort', () => resolve([unavailable()]))
      })
      const preparation = { onProgress, cancel: () => cancelling.abort() }
      current = preparation
      try {
        return await Promise.race([prepare(requirements, onProgress, cancelling.signal), cancelled])
      } finally {
        if (current === preparation) current = null
      }
    },

    diagnose,

    /** Asked again and again while a room waits, so it changes nothing and asks nobody but those who refused. */
    async approvalPending() {
      if (installation.approvalPending?.()) return true
      if (!awaitingApproval) return false
      const findings = await diagnose(awaitingApproval).catch(() => [])
      return findings.some(({ code }) => code === NEEDS_APPROVAL)
    },
  } satisfies Partial<OverlayHost>

  /** `onProgress` takes the helper's own words while it works. */
  return { host, onProgress: (text: string) => current?.onProgress(text) }
}
