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
  /** Whether components that a virus scanner has removed can be downloaded. */
  canRestoreComponents: boolean
  /** Whether there is a backend for leases of the provider `mock`. It builds no network. */
  withMock: boolean
}

const hasLocalVirtualIp = (ip: string) =>
  Object.values(networkInterfaces()).some((addresses) =>
    addresses?.some(({ family, address }) => family === 'IPv4' && address === ip),
  )

/** Creates the room's network and that of the isolated network test. They share the helper, but no state. */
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
    /** Repairs the helper. No core starts or stops meanwhile. Unless the user cancels, all cores restart after it. */
    runHelperRepair: hasService ? runMaintenanceAcross(both, host.repairService) : host.repairService,
    /** The id of the attempt to which a command trace belongs. */
    attemptId: () => roomOverlay.diagnosticAttemptId() ?? networkTestOverlay.diagnosticAttemptId(),
    /** Called at quit. Returns after `limitMs` at the latest. */
    shutdown: (limitMs: number) => shutdownAcross(both, limitMs),
  }
}
