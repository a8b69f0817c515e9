import type { UseQueryEntry } from '@pinia/colada'
import { accountSignal } from './account-epoch'
import { queryCache } from './cache'
import { entriesOf } from './refresh'
import { waitFor } from './waits'

interface Club {
  id: number
  online_count?: number
}
type Counts = ReadonlyMap<number, number>

/** Counts that wait for the entry's running fetch. */
const waiting = new WeakMap<UseQueryEntry, Map<number, number>>()

function patchClub<C extends Club>(club: C, counts: Counts): C {
  const count = counts.get(club.id)
  return count === undefined || count === club.online_count ? club : { ...club, online_count: count }
}

function patchData(data: unknown, counts: Counts): unknown {
  if (Array.isArray(data)) {
    const clubs = data.map((club: Club) => patchClub(club, counts))
    return clubs.some((club, index) => club !== data[index]) ? clubs : data
  }
  const detail = data as { club?: Club } | undefined
  if (!detail?.club) return data
  const club = patchClub(detail.club, counts)
  return club === detail.club ? data : { ...detail, club }
}

async function patchEntry(entry: UseQueryEntry, counts: Counts): Promise<void> {
  const merged = waiting.get(entry)
  if (merged) {
    for (const [id, count] of counts) merged.set(id, count)
    return
  }
  const patch = new Map(counts)
  waiting.set(entry, patch)
  const signal = accountSignal()
  while (entry.pending && !signal.aborted) await waitFor(entry.pending.refreshCall, signal)
  waiting.delete(entry)
  if (signal.aborted || queryCache().get(entry.key) !== entry) return
  const state = entry.state.value
  const data = patchData(state.data, patch)
  // Past the cache's own setter, which would count the old answer as fresh.
  if (data !== state.data) entry.state.value = { ...state, data } as typeof state
}

/** Writes pushed online counts into the cached clubs, so that no list is fetched for them. */
export function applyClubOnlineCounts(counts: Counts): void {
  const details = entriesOf('club-detail').filter(({ key }) => counts.has(key[3] as number))
  for (const entry of [...entriesOf('clubs'), ...details]) void patchEntry(entry, counts)
}
