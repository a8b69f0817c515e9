import type { OverlayFinding } from '../../bridge/records/overlay'
import type { RepairProgressEvent, RepairResult } from '../../bridge/records/repair'
import type { HelperLink } from './link'

export type RepairProgress = (event: RepairProgressEvent) => void

/** What the client can do on this system to reach a working helper. */
export interface Installation {
  /** With `activate`, the client may also wait for the service to start, or register the daemon. */
  doConnect(activate: boolean, budget?: number): Promise<boolean>
  /** `connecting` is the connect that is still running, if any. The repair must wait for its end. */
  repair?(connecting: Promise<unknown> | null, onProgress?: RepairProgress): Promise<RepairResult>
  /** The reason why no helper can be reached, if the system tells it. */
  blockedBy?(): OverlayFinding | null
  /** Whether the system still waits until the user allows the helper. */
  approvalPending?(): boolean
  /** Whether the system has the helper ready, so that an activating connect won't ask the user anything. */
  isEnabled?(): boolean
  cancelWait?(): void
}

/** For systems on which the client can only connect to the helper, but not install or repair it. */
export const createForeignInstallation = (link: HelperLink): Installation => ({
  doConnect: async (_activate, budget) => link.client.connected() || (await link.tryOpen(budget)),
})
