import { watch } from 'vue'
import { windowVisible } from '../../ui'

/** Runs the task every `intervalMs` while `isWanted` is true and the window is shown. Ends with the caller's scope. */
export function repeatWhile(isWanted: () => boolean, task: () => unknown, intervalMs: number): void {
  watch(
    () => isWanted() && windowVisible.value,
    (wanted, _before, onCleanup) => {
      if (!wanted) return
      const timer = setInterval(task, intervalMs)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )
}
