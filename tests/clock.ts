import { site } from '@vostrala/site'
import type { Client } from './client'

/** The clock jumps in steps of this length. A step must be shorter than any time limit of a running request. */
const STEP_S = 2

/**
 * Lets a test skip the waiting times of a client's pages: a limit of 30 s takes a fraction of a second. The pages'
 * timers and the platform's clock jump ahead. Answers, sockets and the main process continue in real time.
 */
export async function holdClock(client: Client) {
  const page = await client.page()
  await page.clock.install()
  // Timers that were started before `install` can't be skipped, nor cleared by the page. The reload replaces them.
  await page.reload()

  /** Gives earlier requests the time for their answers. Uses a socket, which doesn't wait for other requests. */
  const roundTrip = () =>
    page.evaluate(
      (address) =>
        new Promise<void>((resolve) => {
          const socket = new WebSocket(address)
          socket.onopen = () => socket.close()
          socket.onclose = () => resolve()
        }),
      site.socketUrl,
    )

  return {
    /** Timers that are due within the same step (`STEP_S`) run once, in their order, as after a short sleep. */
    async skip(seconds: number) {
      for (let left = seconds; left > 0; left -= STEP_S) {
        await roundTrip()
        const step = Math.min(left, STEP_S) * 1000
        client.platform.controls.jumpClock(step)
        await page.clock.fastForward(step)
      }
      await roundTrip()
    },
  }
}
