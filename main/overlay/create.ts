import { networkInterfaces } from 'node:os'
import type { RepairResult } from '../../bridge'
import type { OverlayHost } from '../helper'
import type { CoreHost } from '../helper/core-status'
import { systemClock } from '../system/clock'
import { runMaintenanceAcross, shutdownAcross } from './across-controllers'
import { CoreBackend } from './backends/core-backend'
import { MockBackend } from './backends/mock-backend'
import { OverlayController, type RoomNetwork } from './controller'

interface Deps<Progress extends unknown[]> {
  host: OverlayHost & CoreHost & { repairService: (...progress: Progress) => Promise<RepairResult> }
  resourceDir: () => string
  platform: NodeJS.Platform
  /** Components that a virus scanner took away can be restored online. */
  canRestoreComponents: boolean
  /** Offers leases of the provider `mock` a backend that builds no network. */
  withMock: boolean
}

const hasLocalVirtualIp = (ip: string) =>
  Object.values(networkInterfaces()).some((addresses) =>
    addresses?.some(({ family, address }) => family === 'IPv4' && address === ip),
  )

/** The room's network and that of the isolated test. They share the helper, never their state. */
export function createOverlays<Progress extends unknown[]>(deps: Deps<Progress>) {
  const { host, resourceDir, platform, canRestoreComponents: canRepair } = deps
  const clock = systemClock
  function create() {
    const core = new CoreBackend({ host, resourceDir, platform, canRepair, hasLocalVirtualIp, clock })
    return new OverlayController(deps.withMock ? [core, new MockBackend()] : [core], host, clock)
  }
  const roomOverlay = create()
  const networkTestOverlay = create()
  const both = [roomOverlay, networkTestOverlay]
  const hasService = platform === 'win32' || platform === 'darwin'

  return {
    roomOverlay: roomOverlay as RoomNetwork,
    networkTestOverlay: networkTestOverlay as RoomNetwork,
    /** The repair of the helper, with no core running on the service that is being replaced. */
    runHelperRepair: hasService ? runMaintenanceAcross(both, host.repairService) : host.repairService,
    /** The attempt that a command trace belongs to. */
    attemptId: () => roomOverlay.diagnosticAttemptId() ?? networkTestOverlay.diagnosticAttemptId(),
    /** At quit; returns by the limit, whatever happens. */
    shutdown: (limitMs: number) => shutdownAcross(both, limitMs),
  }
}
