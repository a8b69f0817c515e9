export interface Clock {
  /** The system clock's time in milliseconds. Only for records, since the clock may be set forward or back. */
  wall(): number
  /** Milliseconds on a clock that can't be set. Every limit and every pause is measured with it. */
  now(): number
  /** `every` and `after` return a function that stops the timer. The timer doesn't keep the process alive. */
  every(ms: number, run: () => void): () => void
  after(ms: number, run: () => void): () => void
  /** Ends early, without an error, when the signal aborts. */
  pause(ms: number, signal?: AbortSignal): Promise<void>
}

export const systemClock: Clock = {
  wall: () => Date.now(),
  now: () => performance.now(),
  every(ms, run) {
    const timer = setInterval(run, ms).unref()
    return () => clearInterval(timer)
  },
  after(ms, run) {
    const timer = setTimeout(run, ms).unref()
    return () => clearTimeout(timer)
  },
  pause: (ms, signal) =>
    new Promise((resolve) => {
      if (signal?.aborted) return resolve()
      const end = () => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', end)
        resolve()
      }
      const timer = setTimeout(end, ms)
      signal?.addEventListener('abort', end)
    }),
}
