import type { Clock } from '../clock'
import type { HelperLifecycle } from '../lifecycle'
import { OPEN_BUDGET, type HelperLink } from '../link'
import type { MacDaemon } from './daemon'
import type { HelperRegistration } from './registration'
import { DaemonStatus } from './sm-app-service'

interface Deps {
  registration?: HelperRegistration
  lifecycle: HelperLifecycle
  clock: Clock
}

const AFTER_REGISTRATION = 12_000
export const RETRY_PAUSE = 30_000

/** Connects to the daemon, and registers it where that is missing or the app has brought a newer one. */
export function createMacConnect(link: HelperLink, daemon: MacDaemon, deps: Deps) {
  const { registration, lifecycle, clock } = deps

  const waitOpen = (budget: number) =>
    link.waitOpen(budget, {
      accept: () => !link.outdated(),
      hopeless: () => daemon.readStatus() === DaemonStatus.RequiresApproval,
    })

  function refuse(): false {
    link.client.close()
    return false
  }

  async function accept(): Promise<true> {
    await daemon.confirmRegistration()
    daemon.retryAt = -Infinity
    return true
  }

  /** The daemon that the system has is the one in this app's bundle. */
  async function isCurrent(): Promise<boolean> {
    if (!registration || !(await registration.changed())) return true
    if (await registration.pending()) daemon.isRegistered = true
    return daemon.isRegistered
  }

  async function reinstall(unregisterFirst: boolean): Promise<boolean> {
    for (const attempt of [1, 2]) {
      const startedAt = performance.now()
      const installed = await daemon.install(unregisterFirst)
      if (installed.ok && (await waitOpen(AFTER_REGISTRATION))) return true
      if (daemon.approvalPending) return false
      const status = daemon.readStatus()
      if (!installed.ok || daemon.approvalPending || link.incompatible || attempt === 2) return false
      lifecycle.recordHelperLifecycle('daemon_register', startedAt, 'retry_unreachable_registration')
      unregisterFirst = status === DaemonStatus.Enabled || daemon.unregistering !== null
    }
    return false
  }

  return async function connect(activate: boolean, budget = OPEN_BUDGET): Promise<boolean> {
    const status = daemon.readStatus()
    if (daemon.unregistering && !activate) return false
    if (activate && daemon.approvalPending) return refuse()
    const wasReached = link.client.connected() || (await link.tryOpen(budget))
    if (!activate) return wasReached

    const startedAt = performance.now()
    let current: boolean
    try {
      current = await isCurrent()
    } catch (error) {
      lifecycle.recordHelperLifecycle('daemon_register', startedAt, 'bundle_unreadable', error)
      return refuse()
    }
    if (current && !daemon.unregistering && link.client.connected() && !link.outdated()) return accept()
    if (clock.now() < daemon.retryAt) return refuse()
    const isStarting = !daemon.unregistering && !link.client.connected() && status === DaemonStatus.Enabled
    if (current && isStarting && (await waitOpen(OPEN_BUDGET))) return accept()

    const statusNow = daemon.readStatus()
    if (daemon.approvalPending) return refuse()
    const unregisterFirst = statusNow === DaemonStatus.Enabled || wasReached || daemon.unregistering !== null
    if (await reinstall(unregisterFirst)) return accept()
    daemon.retryAt = daemon.approvalPending ? -Infinity : clock.now() + RETRY_PAUSE
    return refuse()
  }
}
