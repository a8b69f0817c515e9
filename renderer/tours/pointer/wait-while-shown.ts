import { watch } from 'vue'
import { windowVisible } from '../../ui'

/**
 * Counts only the time in which the window is shown: a tour that went on in the tray would be over, or have given up on
 * a pointer that isn't drawn there, when its user returns. Fails with the signal's reason as soon as that is raised.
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
