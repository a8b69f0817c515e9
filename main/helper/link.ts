import type { RepairResult } from '../../bridge/records/repair'
import type { Clock } from '../system/clock'
import { HelperClient } from './client'
import type { HelperLifecycle } from './lifecycle'
import type { HelperAddress } from './protocol'

interface Deps {
  address: HelperAddress
  /** The client's own version, which the helper's build is held against. */
  appVersion: string
  /** A developer's helper, whose build never matters. */
  isDevSession: boolean
  /** The helper's status texts while it prepares the machine. */
  onProgress: (text: string) => void
  lifecycle: HelperLifecycle
  clock: Clock
}

export const OPEN_BUDGET = 8000

export type HelperLink = ReturnType<typeof createHelperLink>

/** The main process's one long-lived connection, and what the last helper on it was like. */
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
    /** The last helper lacked a method that this client needs. */
    incompatible: false,
    remoteBuild: '',
    /** The client installs this helper from its own files, so nothing but its own build will do. */
    isMacDaemon: false,
    /** Where nothing can be repaired, this is what the user reads. */
    connectionError: '组网服务未连接，请重新安装客户端以修复服务',
    /** A repair found the installation's folder unsafe; only a new installation helps. */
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

    /** Tries until the budget ends; `accept` may send a helper away, `hopeless` ends the wait. */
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
