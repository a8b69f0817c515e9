import { computed, onScopeDispose, ref, watch } from 'vue'
import type { RoomPage } from './room-page'

const FIRST_DELAY_MS = 3000
const LONGEST_DELAY_MS = 60_000

/** Brings the network of the user's room back when it is off and nobody wanted that. */
export function useReconnection(page: RoomPage, reconnect: (afterFailure: boolean) => void) {
  /** Entries in a row that have failed. */
  const failures = ref(0)
  /** The server has refused the last one for good: asking again would change nothing. */
  const refused = ref(false)
  const due = computed(
    () =>
      page.isActiveHere.value &&
      page.state.value.phase === 'off' &&
      !page.busy.value &&
      !page.connectionStopped.value &&
      !refused.value,
  )

  let timer: ReturnType<typeof setTimeout> | undefined
  function arm() {
    clearTimeout(timer)
    if (!due.value) return
    const delay = Math.min(FIRST_DELAY_MS * 2 ** Math.max(failures.value - 1, 0), LONGEST_DELAY_MS)
    timer = setTimeout(() => due.value && reconnect(failures.value > 0), delay)
  }
  watch([due, failures], arm, { immediate: true })
  onScopeDispose(() => clearTimeout(timer))

  watch(page.connected, (up) => {
    if (!up) return
    failures.value = 0
    refused.value = false
  })

  return {
    attemptBegins: () => void (refused.value = false),
    attemptFailed({ retry }: { retry: boolean }) {
      failures.value += 1
      refused.value = !retry
    },
  }
}
