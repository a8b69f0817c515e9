import type { UseQueryEntry } from '@pinia/colada'
import { queryCache } from './cache'
import { createReads } from './reads'
import { entriesOf } from './refresh'
import { refreshOneEntry } from './refresh-entry'
import { accountKey, type ResourceName, type ResourceParam } from './resource-names'

// The one writer of cached server data. Whatever else wrote there would be undone by a fetch that is under way.

const reads = new WeakMap<UseQueryEntry, ReturnType<typeof createReads<unknown>>>()

function readsOf(entry: UseQueryEntry) {
  const known = reads.get(entry) ?? createReads<unknown>()
  reads.set(entry, known)
  return known
}

/** Every fetch of an entry goes through here, so that its answer keeps the changes that were written meanwhile. */
export const readEntry = <T>(entry: UseQueryEntry, ask: () => Promise<T>): Promise<T> =>
  readsOf(entry).read(ask) as Promise<T>

/**
 * Changes what is cached of a resource, under the given parameters and all that begin with them. The rest of each
 * answer stays as old as it is, and nobody is asked.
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
    // Past the cache's own setter, which would count the old answer as fresh.
    if (data !== state.data) entry.state.value = { ...state, data } as typeof state
  }
}

/** Puts a whole answer in the place of the cached one, as fresh as if it had been asked for. */
export function putEntry(name: ResourceName, params: readonly ResourceParam[], data: unknown): void {
  const key = accountKey(name, params)
  const entry = queryCache().get(key)
  if (entry) readsOf(entry).changed(() => data)
  queryCache().setQueryData(key, data)
  // The running fetch may know more than this answer does, but its own answer is no longer taken.
  if (entry?.pending) void refreshOneEntry(entry)
}
