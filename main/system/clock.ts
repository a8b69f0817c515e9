export interface Clock {
  /** Wall time, for records only: people and the network set it forward and back. */
  wall(): number
  /** Milliseconds that only ever grow; every limit and every pause is counted in these. */
  now(): number
  /** Both return what stops them, and neither keeps the process alive. */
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
