export const SECOND = 1_000
export const MINUTE = 60 * SECOND
export const HOUR = 60 * MINUTE
export const DAY = 24 * HOUR

/** The platform's own clock, which tests can move. */
export function createClock() {
  let offset = 0
  const now = () => Date.now() + offset
  return {
    now,
    iso: (fromNow = 0) => new Date(now() + fromNow).toISOString(),
    jump: (by: number) => void (offset += by),
    get offset() {
      return offset
    },
  }
}

export type Clock = ReturnType<typeof createClock>

/** The calendar day in China, which decides about check-ins. */
export function chinaDay(time: number): string {
  return new Date(time + 8 * HOUR).toISOString().slice(0, 10)
}
