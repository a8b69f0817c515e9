import { computed, readonly, ref, watch } from 'vue'
import { bridge } from '../core/bridge'

const visible = ref(true)
/** Whether the main window is shown. True until the shell says otherwise. */
export const windowVisible = readonly(visible)

export function bindWindowVisibility() {
  return bridge().window.onVisibilityChange((shown) => (visible.value = shown))
}

/**
 * Runs the task now, whenever the window appears, and every `intervalMs` while it is shown, until the caller's scope
 * ends. If a task takes longer than `intervalMs`, it is started again while it runs, and has to handle that.
 */
export function pollWhileVisible(task: () => unknown, intervalMs: number) {
  watch(
    visible,
    (shown, _before, onCleanup) => {
      if (!shown) return
      void task()
      const timer = setInterval(task, intervalMs)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )
}

/** The current time, updated every `intervalMs`. It isn't updated while the window is hidden. */
export function useNow(intervalMs = 1000) {
  const now = ref(Date.now())
  pollWhileVisible(() => (now.value = Date.now()), intervalMs)
  return readonly(now)
}

/** The start of the current day. It changes only at midnight, so its readers aren't updated with every tick. */
export function useToday() {
  const now = useNow(60_000)
  return computed(() => new Date(now.value).setHours(0, 0, 0, 0))
}

const maximized = ref(false)
export const windowMaximized = readonly(maximized)

export function trackWindowMaximized() {
  const { isMaximized, onMaximizedChange } = bridge().window
  maximized.value = false
  let told = false
  const stop = onMaximizedChange((now) => {
    told = true
    maximized.value = now
  })
  isMaximized().then(
    (now) => {
      // If a change was pushed before this answer came, the answer is outdated.
      if (!told) maximized.value = now
    },
    () => {},
  )
  return stop
}
