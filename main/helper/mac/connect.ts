import type { Clock } from '../../system/clock'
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

/** Connects to the daemon. Registers it first if it is missing or if the app contains a newer one. */
export function createMacConnect(link: HelperLink, mac: MacDaemon, deps: Deps) {
  const { registration, lifecycle, clock } = deps

  const waitOpen = (budget: number) =>
    link.waitOpen(budget, {
      accept: () => !link.helperOutdated(),
      hopeless: () => mac.readDaemonStatus() === DaemonStatus.RequiresApproval,
    })

  function refuse(): false {
    link.client.close()
    return false
  }

  async function accept(): Promise<true> {
    await mac.confirmRegistration()
    mac.daemonRetryAt = -Infinity
    return true
  }

  /** Whether the daemon that is registered in the system is the one in this app's bundle. */
  async function isCurrent(): Promise<boolean> {
    if (!registration || !(await registration.changed())) return true
    if (await registration.pending()) mac.bundledDaemonRegistered = true
    return mac.bundledDaemonRegistered
  }

  async function reinstall(unregisterFirst: boolean): Promise<boolean> {
    for (const attempt of [1, 2]) {
      const startedAt = performance.now()
      const installed = await mac.installDaemon(unregisterFirst)
      if (installed.ok && (await waitOpen(AFTER_REGISTRATION))) return true
      if (mac.daemonApproval) return false
      const status = mac.readDaemonStatus()
      if (!installed.ok || mac.daemonApproval || link.incompatible || attempt === 2) return false
      lifecycle.recordHelperLifecycle('daemon_register', startedAt, 'retry_unreachable_registration')
      unregisterFirst = status === DaemonStatus.Enabled || mac.unregistering !== null
    }
    return false
  }

  return async function doConnect(activate: boolean, budget = OPEN_BUDGET): Promise<boolean> {
    const status = mac.readDaemonStatus()
    if (mac.unregistering && !activate) return false
    if (activate && mac.daemonApproval) return refuse()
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
    if (current && !mac.unregistering && link.client.connected() && !link.helperOutdated()) return accept()
    if (clock.now() < mac.daemonRetryAt) return refuse()
    const isStarting = !mac.unregistering && !link.client.connected() && status === DaemonStatus.Enabled
    if (current && isStarting && (await waitOpen(OPEN_BUDGET))) return accept()

    const statusNow = mac.readDaemonStatus()
    if (mac.daemonApproval) return refuse()
    const unregisterFirst = statusNow === DaemonStatus.Enabled || wasReached || mac.unregistering !== null
    if (await reinstall(unregisterFirst)) return accept()
    mac.daemonRetryAt = mac.daemonApproval ? -Infinity : clock.now() + RETRY_PAUSE
    return refuse()
  }
}
