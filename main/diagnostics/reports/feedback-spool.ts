import type { OverlayHistorySnapshot } from '../../overlay'
import type { AccountStoreDeps, Fields } from '../context'

export interface FeedbackSpool {
  enqueueEvidence(kind: string, roomId: string, data: Fields, history: OverlayHistorySnapshot): void
  snapshot(): Promise<Fields>
  prune(directory: string, key: string): Promise<void>
  resume(): Promise<void>
}

export function createFeedbackSpool(_deps: AccountStoreDeps): FeedbackSpool {
  return {
    enqueueEvidence: () => {},
    snapshot: async () => ({ status: 'unavailable' }),
    prune: async () => {},
    resume: async () => {},
  }
}

export async function flushFeedbackSpools() {}
