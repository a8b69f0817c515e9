import type { RepairResult } from '../../bridge/records/repair'
import type { Clock } from '../system/clock'
import { HelperClient } from './client'
import type { HelperLifecycle } from './lifecycle'
import type { HelperAddress } from './protocol'

interface Deps {
  address: HelperAddress
  /** The client's own version, with which the helper's build is compared. */
  appVersion: string
  /** Whether this is a developer's helper. Its build is never compared. */
  isDevSession: boolean
  /** Called with the helper's status texts while it prepares the machine. */
  onProgress: (text: string) => void
  lifecycle: HelperLifecycle
  clock: Clock
}

export const OPEN_BUDGET = 8000

export type HelperLink = ReturnType<typeof createHelperLink>

/** The main process's one lasting connection to the helper, and what is known of the last helper on it. */
export function createHelperLink({ address, appVersion, isDevSession, onProgress, lifecycle, clock }: Deps) {
  const client = new HelperClient({
    progress: (payload) => {
      const step = (payload as { step?: unknown } | null | undefined)?.step
      if (typeof step === 'string') onProgress(step)
    },
  })

  const link = {
    client,
    address,
    appVersion,
    /** True if the last helper lacks a method that this client needs. */
    incompatible: false,
    remoteBuild: '',
    /** Whether the client installs the helper from its own files. Then the helper must have the client's version. */
    isMacDaemon: false,
    /** What the user reads on systems where the client can't repair the helper. */
    connectionError: '组网服务未连接，请重新安装客户端以修复服务',
    /** The result of a repair that found the installation's folder unsafe. Only a new installation helps then. */
    windowsReinstallRequired: null as RepairResult | null,

    helperOutdated(): boolean {
      if (isDevSession || !appVersion || appVersion === link.remoteBuild) return false
      return link.isMacDaemon || (link.remoteBuild !== '' && link.remoteBuild !== 'dev')
    },

    forgetHelper() {
      link.incompatible = false
      link.remoteBuild = ''
    },

    async tryOpen(budget?: number): Promise<boolean> {
      const startedAt = performance.now()
      try {
        const hello = await client.open(address, { budget })
        link.remoteBuild = hello.build ?? ''
        link.incompatible = client.tooOld()
      } catch (error) {
        lifecycle.recordHelperLifecycle('connect', startedAt, 'connect_or_handshake_failed', error)
        if (isDevSession) console.warn('[helper] 连接失败', error)
        return false
      }
      if (link.incompatible) {
        lifecycle.recordHelperLifecycle('connect', startedAt, 'incompatible_protocol')
        link.connectionError = '组网服务版本过旧，请重新安装客户端以更新服务'
        client.close()
        return false
      }
      link.windowsReinstallRequired = null
      lifecycle.recordHelperLifecycle('connect', startedAt, 'handshake_verified')
      return true
    },

    /** Tries to connect until the budget ends. `accept` may refuse a helper, and `hopeless` ends the wait early. */
    async waitOpen(
      budget = OPEN_BUDGET,
      {
        accept = () => true,
        hopeless = () => false,
      }: { accept?: () => boolean; hopeless?: () => boolean } = {},
    ): Promise<boolean> {
      const deadline = clock.now() + budget
      while (clock.now() < deadline && !hopeless()) {
        if (await link.tryOpen(deadline - clock.now())) {
          if (accept()) return true
          client.close()
        }
        await clock.pause(Math.min(300, Math.max(deadline - clock.now(), 0)))
      }
      return false
    },
  }
  return link
}
