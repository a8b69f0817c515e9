import type { AccountScope, Fields } from '../context'

export interface IncidentJournal {
  record(kind: string, fields: Fields): void
  snapshot(): Promise<Fields>
  prune(directory: string): Promise<void>
}

export function createIncidentJournal(_scope: () => AccountScope | null): IncidentJournal {
  return { record: () => {}, snapshot: async () => ({ status: 'unavailable' }), prune: async () => {} }
}

export async function flushIncidentJournals() {}
