import { onScopeDispose, readonly, ref } from 'vue'

/** Whole seconds until a moment, a started one counting in full; 0 when none is waited for. */
export function useCountdown(onEnd = () => {}) {
  const seconds = ref(0)
  let until = 0
  let timer: ReturnType<typeof setInterval> | undefined

  function stop() {
    clearInterval(timer)
    seconds.value = 0
  }

  /** By the clock: a machine that slept has missed the ticks, not the time. */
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
