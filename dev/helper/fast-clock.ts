/** A clock whose waits are over at once, with just enough time for what runs beside them. */
export function createFastClock() {
  let now = 1000
  return {
    now: () => now,
    async pause(ms: number) {
      await new Promise((resolve) => setTimeout(resolve, 1))
      now += ms
    },
  }
}
