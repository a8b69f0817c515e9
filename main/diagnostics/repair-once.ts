/*
 * Lets one repair run at a time through a shared flag, which others can read with `isRepairing`.
 */
import type { RepairProgressEvent, RepairResult } from '../../bridge'
import { refuse } from '../ipc/registry'

type Repair = (onProgress?: (event: RepairProgressEvent) => void) => Promise<RepairResult>

/** One helper repair at a time, and none under a running network test. */
export function createRepairOnce(deps: { repair: Repair; isNetworkTestBusy: () => boolean }) {
  let running = false
  return {
    isRepairing: () => running,
    async repairHelperOnce(onProgress?: (event: RepairProgressEvent) => void): Promise<RepairResult> {
      if (running) refuse('正在修复组网服务，请等待完成')
      if (deps.isNetworkTestBusy()) refuse('请等待联网测试完成')
      // No await separates the check from this line, so two calls can't both find the flag unset.
      running = true
      try {
        return await deps.repair(onProgress)
      } finally {
        running = false
      }
    },
  }
}
