/** The timers for everything that teammates do by themselves. They run only on a `lively` platform. */
export function createLife(lively: boolean, log: (line: string) => void) {
  const timers = new Set<NodeJS.Timeout>()
  let running = lively

  /** Calls `act` once, after a random time between the two. It may fail, because its room or chat may be gone. */
  function later(leastMs: number, mostMs: number, act: () => void) {
    if (!running) return
    const timer = setTimeout(
      () => {
        timers.delete(timer)
        try {
          act()
        } catch (error) {
          log(`a teammate gave up: ${error instanceof Error ? error.message : error}`)
        }
      },
      leastMs + Math.random() * (mostMs - leastMs),
    ).unref()
    timers.add(timer)
  }

  function nowAndThen(leastMs: number, mostMs: number, act: () => void) {
    later(leastMs, mostMs, () => {
      nowAndThen(leastMs, mostMs, act)
      act()
    })
  }

  return {
    later,
    nowAndThen,
    stop() {
      running = false
      for (const timer of timers) clearTimeout(timer)
    },
  }
}
