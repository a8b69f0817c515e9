import { onScopeDispose, watch } from 'vue'
import { socketReady } from '../../core/socket'

const FIRST_PAUSE_MS = 15_000
const LONGEST_PAUSE_MS = 5 * 60_000

/** Tries again what a broken line has ended: after pauses that grow, and at once when the platform is back. */
export function createComeback(tryAgain: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let tries = 0

  function cancel() {
    clearTimeout(timer)
    timer = undefined
  }

  function run() {
    cancel()
    tries += 1
    tryAgain()
  }

  watch(socketReady, (isReady) => isReady && timer !== undefined && run())
  onScopeDispose(cancel)

  return {
    plan() {
      cancel()
      timer = setTimeout(run, Math.min(FIRST_PAUSE_MS * 2 ** tries, LONGEST_PAUSE_MS))
    },
    /** It is over, or begins anew by somebody's wish. */
    reset() {
      cancel()
      tries = 0
    },
    /** The user has been told of the failure, and doesn't hear of each try that fails as well. */
    isRepeating: () => tries > 0,
  }
}
