import type { CheckinStatus } from '@vostrala/api/records/clubs'
import { computed, onScopeDispose } from 'vue'

/** In ms. With a longer delay, `setTimeout` would fire at once. */
const LONGEST_DELAY = 2 ** 31 - 1

/** When each answer arrived, by `performance.now()`. A new card gets an answer from the cache, which may be old. */
const arrivals = new WeakMap<CheckinStatus, number>()

/** Returns a function for the server's current time, whatever the user's clock says. `NaN` until there is a status. */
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

/** Creates a timer that ends with the current scope. `set` replaces the previous delay. */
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
