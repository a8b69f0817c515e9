/*
 * Fulfils the receipt store's contract without recording or sending anything, so callers can run a
 * repair, prune and flush without special handling.
 */
import type { RepairOrigin, RepairProgressEvent, RepairResult } from '../../../bridge'
import type { HelperManager } from '../../helper'
import type { AccountStoreDeps, Fields } from '../context'

export interface RepairReceiptStore {
  begin(origin: RepairOrigin): {
    progress(event: RepairProgressEvent): void
    finish(result: RepairResult): void
  }
  snapshot(): Promise<Fields>
  prune(directory: string, key: string): Promise<void>
  resume(): Promise<void>
}

interface Deps extends AccountStoreDeps {
  connection: () => { connected: boolean; build: string | null }
  probe: HelperManager['probeService']
  variant: 'offline'
}

export function createRepairReceiptStore(_deps: Deps): RepairReceiptStore {
  return {
    // The handle is returned directly, not as a promise; a caller that awaits it gets the same
    // object.
    begin: () => ({ progress: () => {}, finish: () => {} }),
    // No receipts accompany this status, so readers must treat them as optional.
    snapshot: async () => ({ status: 'unavailable' }),
    prune: async () => {},
    resume: async () => {},
  }
}

export async function flushRepairReceipts() {}
