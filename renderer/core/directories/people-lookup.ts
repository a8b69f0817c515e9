import { isId } from '@vostrala/api/id'
import { toValue, watch, type MaybeRefOrGetter } from 'vue'
import { accountEpoch, onAccountReset } from '../data'
import { savePeopleSoon } from './people-cache'
import { pinnedPeople, pinPerson, usePeople } from './people-store'

const FRESH_MS = 600_000
const BATCH = 100
const RETRY_PAUSE_MS = 30_000

type Lookup = (ids: number[]) => Promise<unknown>

/** Whether `time` is less than `span` ago. A time in the future, from before the clock was set back, doesn't count. */
function isRecent(time: number, span: number): boolean {
  const age = Date.now() - time
  return age >= 0 && age < span
}

const startLookups = () => ({
  queue: new Set<number>(),
  /** The ids in the batch that is running. */
  pending: new Set<number>(),
  failedAt: new Map<number, number>(),
  busy: false,
})
type Lookups = ReturnType<typeof startLookups>

let lookup: Lookup | undefined
let lookups = startLookups()

/** Sets the function that requests users by id. Their names are collected from its reply as from any other. */
export function registerPeopleLookup(ask: Lookup): void {
  lookup = ask
}

function queuePersonLookup(id: number, force: boolean): void {
  if (!lookup || !isId(id)) return
  if (lookups.pending.has(id) || isRecent(lookups.failedAt.get(id) ?? 0, RETRY_PAUSE_MS)) return
  lookups.failedAt.delete(id)
  if (!force && isRecent(usePeople().get(id)?.checked_at ?? 0, FRESH_MS)) return
  lookups.queue.add(id)
  if (lookups.busy) return
  lookups.busy = true
  // Runs after the current task, so that all users of a new list are requested in one batch.
  const batchRun = lookups
  queueMicrotask(() => void run(batchRun, lookup!))
}

async function run(state: Lookups, ask: Lookup): Promise<void> {
  while (state === lookups && state.queue.size > 0) {
    const ids = [...state.queue].slice(0, BATCH)
    for (const id of ids) {
      state.queue.delete(id)
      state.pending.add(id)
    }
    try {
      await ask(ids)
      if (state !== lookups) return
      usePeople().markChecked(ids)
      savePeopleSoon()
    } catch {
      for (const id of ids) state.failedAt.set(id, Date.now())
    }
    for (const id of ids) state.pending.delete(id)
  }
  state.busy = false
}

export function lookupPeople(ids: Iterable<number>, force = false): void {
  for (const id of ids) queuePersonLookup(id, force)
}

/** Requests all users on the screen again. */
export const recheckWatchedPeople = (force = true) => lookupPeople(pinnedPeople(), force)

/** Keeps a user's name and picture loaded while the calling view shows the user. */
export function watchPerson(id: MaybeRefOrGetter<number | null | undefined>): void {
  watch(
    [() => toValue(id), accountEpoch],
    ([person], _before, onCleanup) => {
      if (!isId(person)) return
      onCleanup(pinPerson(person))
      queuePersonLookup(person, false)
    },
    { immediate: true },
  )
}

onAccountReset(() => {
  lookups = startLookups()
})
