import type { OverlayFinding } from '../../bridge/records/overlay'
import type { RepairProgressEvent, RepairResult } from '../../bridge/records/repair'
import type { HelperLink } from './link'

export type RepairProgress = (event: RepairProgressEvent) => void

/** How far the client may go on this system to get a helper that answers. */
export interface Installation {
  /** Only an activating connect may act on the system: wait for a service, register a daemon. */
  doConnect(activate: boolean, budget?: number): Promise<boolean>
  /** `connecting` is the connect in flight; a repair has to see it end. */
  repair?(connecting: Promise<unknown> | null, onProgress?: RepairProgress): Promise<RepairResult>
  /** What keeps the helper away, when the system says so. */
  blockedBy?(): OverlayFinding | null
  /** The system still waits for the user's approval of the helper. */
  approvalPending?(): boolean
  /** The system has the helper ready, so that an activating connect costs the user nothing. */
  isEnabled?(): boolean
  cancelWait?(): void
}

/** Where the client only ever connects. */
export const createForeignInstallation = (link: HelperLink): Installation => ({
  doConnect: async (_activate, budget) => link.client.connected() || (await link.tryOpen(budget)),
})
