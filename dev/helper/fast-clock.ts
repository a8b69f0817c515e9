import { systemClock, type Clock } from '../../main/system/clock'

/** A clock whose waits are over at once, with just enough time for what runs beside them. */
export function createFastClock(): Clock {
  let now = 1000
  return {
    ...systemClock,
    now: () => now,
    async pause(ms) {
      await new Promise((resolve) => setTimeout(resolve, 1))
      now += ms
    },
  }
}
