import { watch } from 'vue'
import { windowVisible } from '../../ui'

/**
 * Waits for `ms`, but counts only the time in which the window is shown. A tour that went on in the hidden window would
 * be over when the user returns, or would have failed, because the pointer isn't drawn there. Rejects with the signal's
 * reason as soon as the signal aborts.
 */
export function waitWhileShown(ms: number, signal: AbortSignal) {
  return new Promise<void>((resolve, reject) => {
    if (signal.aborted) {
      reject(signal.reason)
      return
    }
    let left = ms
    const stop = watch(
      windowVisible,
      (shown, _before, onCleanup) => {
        if (!shown) return
        const since = performance.now()
        const timer = setTimeout(() => end(resolve), left)
        onCleanup(() => {
          clearTimeout(timer)
          left -= performance.now() - since
        })
      },
      { immediate: true, flush: 'sync' },
    )
    const abort = () => end(() => reject(signal.reason))
    signal.addEventListener('abort', abort)

    function end(settle: () => void) {
      stop()
      signal.removeEventListener('abort', abort)
      settle()
    }
  })
}
