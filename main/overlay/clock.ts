export interface Clock {
  /** Wall time, for records only: people and the network set it forward and back. */
  wall(): number
  /** Milliseconds that only ever grow; every limit and every pause is counted in these. */
  now(): number
  /** Both return what stops them, and neither keeps the process alive. */
  every(ms: number, run: () => void): () => void
  after(ms: number, run: () => void): () => void
}

const LONGEST_LOOK_AWAY_MS = 30_000

/**
 * Reads a clock that is looked at every few seconds as if it stood still while the machine slept: on some systems it
 * does, on others an hour of sleep would count as an hour without a connection. Whole milliseconds, because many of
 * these times end up in reports.
 */
export function withoutSleep({ now }: Pick<Clock, 'now'>): () => number {
  let lastLook = now()
  let slept = 0
  return () => {
    const look = now()
    if (look - lastLook > LONGEST_LOOK_AWAY_MS) slept += look - lastLook
    lastLook = look
    return Math.round(look - slept)
  }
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
}
