import { watch } from 'vue'
import { windowVisible } from '../../ui'

/** Calls `draw` before each frame while the window is shown, until the calling component is unmounted. */
export function everyFrame(draw: (now: number) => void) {
  watch(
    windowVisible,
    (shown, _before, onCleanup) => {
      if (!shown) return
      let frame = requestAnimationFrame(function next(now) {
        frame = requestAnimationFrame(next)
        draw(now)
      })
      onCleanup(() => cancelAnimationFrame(frame))
    },
    { immediate: true },
  )
}
