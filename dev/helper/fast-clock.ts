import { systemClock, type Clock } from '../../main/system/clock'

const SPEED = 50

/**
 * A clock that runs fifty times as fast. Pauses get shorter, but don't disappear: without them, a loop that waits for
 * other programs would take the processor away from these.
 */
export function createFastClock(): Clock {
  let now = 1000
  return {
    ...systemClock,
    now: () => now,
    async pause(ms) {
      await new Promise((resolve) => setTimeout(resolve, ms / SPEED))
      now += ms
    },
  }
}
