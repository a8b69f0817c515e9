import { onScopeDispose, readonly, ref } from 'vue'

/** Counts down in whole seconds, rounded up. `seconds` is 0 while no countdown runs. */
export function useCountdown(onEnd = () => {}) {
  const seconds = ref(0)
  let until = 0
  let timer: ReturnType<typeof setInterval> | undefined

  function stop() {
    clearInterval(timer)
    seconds.value = 0
  }

  /** Reads the clock instead of counting ticks, because there are no ticks while the machine sleeps. */
  function tick() {
    seconds.value = Math.max(0, Math.ceil((until - Date.now()) / 1000))
    if (seconds.value > 0) return
    stop()
    onEnd()
  }

  function start(duration: number) {
    until = Date.now() + duration
    clearInterval(timer)
    timer = setInterval(tick, 1000)
    tick()
  }

  onScopeDispose(stop)
  return { seconds: readonly(seconds), start, stop }
}
