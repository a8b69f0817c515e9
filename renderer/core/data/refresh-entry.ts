import type { UseQueryEntry } from '@pinia/colada'
import { toValue } from 'vue'
import { NoAnswerError } from '../request'
import { accountEpoch, accountSignal } from './account-epoch'
import { queryCache } from './cache'
import { retryAtOf } from './retry-rules'
import { sleepUntil, waitFor } from './waits'

const LEADERBOARD_SPACING_MS = 5000

interface Refresh {
  /** True if another refresh was requested since the last fetch began. */
  dirty: boolean
  done: Promise<void>
}
const running = new WeakMap<UseQueryEntry, Refresh>()
const lastRefresh = new WeakMap<UseQueryEntry, number>()

export const isEnabled = (entry: UseQueryEntry): boolean => toValue(entry.options?.enabled) === true

/** Whether `fetchResource` created the entry and no view uses it. Such an entry is never retried. */
export const isOneShot = (entry: UseQueryEntry): boolean => entry.options?.retry === 0

function earliestNext(entry: UseQueryEntry): number {
  const error = entry.ext.isRetrying.value ? entry.ext.retryError.value : entry.state.value.error
  const spacing = entry.key[2] === 'leaderboard' ? (lastRefresh.get(entry) ?? 0) + LEADERBOARD_SPACING_MS : 0
  // Without `Math.min`, the pause would be an hour longer after the system clock was set back by an hour.
  return Math.max(retryAtOf(error), Math.min(spacing, Date.now() + LEADERBOARD_SPACING_MS))
}

async function run(entry: UseQueryEntry, refresh: Refresh): Promise<void> {
  const epoch = accountEpoch.value
  const signal = accountSignal()
  const wanted = () => epoch === accountEpoch.value && isEnabled(entry) && (entry.active || isOneShot(entry))

  if (entry.pending) await waitFor(entry.pending.refreshCall, signal)
  do {
    if (!wanted()) return
    const next = earliestNext(entry)
    if (next > Date.now()) {
      await sleepUntil(next, signal)
      if (!wanted()) return
    }
    refresh.dirty = false
    lastRefresh.set(entry, Date.now())
    entry.when = 0
    await waitFor(queryCache().refresh(entry), signal)
    // If the server didn't answer, calls made during this fetch cause no further fetch. Only a later call does.
  } while (refresh.dirty && !(entry.state.value.error instanceof NoAnswerError))
}

/**
 * Fetches the entry again. Calls during a running refresh share it and cause one more fetch after it. A burst of calls
 * therefore costs two fetches, and the last answer is newer than the last call.
 */
export function refreshOneEntry(entry: UseQueryEntry): Promise<void> {
  const current = running.get(entry)
  if (current) {
    current.dirty = true
    return current.done
  }
  const refresh: Refresh = { dirty: false, done: Promise.resolve() }
  running.set(entry, refresh)
  refresh.done = run(entry, refresh).finally(() => running.delete(entry))
  return refresh.done
}
