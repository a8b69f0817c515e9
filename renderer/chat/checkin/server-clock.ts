import type { CheckinStatus } from '@vostrala/api/records/clubs'
import { computed, onScopeDispose } from 'vue'

/** A longer delay would make the timer fire at once. */
const LONGEST_DELAY = 2 ** 31 - 1

/** When each answer was first seen: a card that appears later finds it in the cache, no longer new. */
const arrivals = new WeakMap<CheckinStatus, number>()

/** The server's time now, whatever the user's clock says; not a number until a status has told it. */
export function useServerClock(status: () => CheckinStatus | null) {
  const told = computed<{ time: string; at: number } | undefined>((before) => {
    const answer = status()
    if (!answer?.server_time) return undefined
    if (answer.server_time === before?.time) return before
    if (!arrivals.has(answer)) arrivals.set(answer, performance.now())
    return { time: answer.server_time, at: arrivals.get(answer)! }
  })
  return () =>
    told.value ? Date.parse(told.value.time) + Math.max(0, performance.now() - told.value.at) : NaN
}

/** One timer that ends with its owner; setting it replaces the one before. */
export function useAlarm() {
  let timer: ReturnType<typeof setTimeout> | undefined
  const clear = () => clearTimeout(timer)
  onScopeDispose(clear)
  return {
    clear,
    set(delay: number, ring: () => void) {
      clear()
      timer = setTimeout(ring, Math.min(Math.max(delay, 1), LONGEST_DELAY))
    },
  }
}
