import { systemClock, type Clock } from '../../main/system/clock'

const SPEED = 50

/**
 * A clock that runs fifty times as fast. Not as fast as it can: a loop without pauses takes the machine away from the
 * programs that it waits for.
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
