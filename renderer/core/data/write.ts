import type { UseQueryEntry } from '@pinia/colada'
import { queryCache } from './cache'
import { createReads } from './reads'
import { entriesOf } from './refresh'
import { refreshOneEntry } from './refresh-entry'
import { accountKey, type ResourceName, type ResourceParam } from './resource-names'

// The only place that writes cached server data. A running fetch would overwrite changes made elsewhere.

const reads = new WeakMap<UseQueryEntry, ReturnType<typeof createReads<unknown>>>()

function readsOf(entry: UseQueryEntry) {
  const known = reads.get(entry) ?? createReads<unknown>()
  reads.set(entry, known)
  return known
}

/** Every fetch of an entry uses this function, so that its answer keeps changes written during the fetch. */
export const readEntry = <T>(entry: UseQueryEntry, ask: () => Promise<T>): Promise<T> =>
  readsOf(entry).read(ask) as Promise<T>

/**
 * Applies `change` to all cached answers of a resource whose parameters begin with `params`. Sends no request, and the
 * answers don't count as fresher than before.
 */
export function changeEntries(
  name: ResourceName,
  params: readonly ResourceParam[],
  change: (data: unknown) => unknown,
): void {
  for (const entry of entriesOf(name, params)) {
    readsOf(entry).changed(change)
    const state = entry.state.value
    if (state.data === undefined) continue
    const data = change(state.data)
    // The cache's own setter isn't used, because it would mark the old answer as fresh.
    if (data !== state.data) entry.state.value = { ...state, data } as typeof state
  }
}

/** Replaces the whole cached answer. The new one counts as freshly fetched. */
export function putEntry(name: ResourceName, params: readonly ResourceParam[], data: unknown): void {
  const key = accountKey(name, params)
  const entry = queryCache().get(key)
  if (entry) readsOf(entry).changed(() => data)
  queryCache().setQueryData(key, data)
  // The running fetch may have newer data, but its answer will be discarded. The entry is fetched once more.
  if (entry?.pending) void refreshOneEntry(entry)
}
