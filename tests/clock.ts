import { site } from '@vostrala/site'
import type { Client } from './client'

/** Shorter than any limit that answers under way have to keep. */
const STEP_S = 2

/**
 * Lets a test skip what a client's pages wait for: a 30-s limit takes a fraction of a second. Their timers jump, and
 * the platform's clock with them; answers, sockets and the main process go on in real time.
 */
export async function holdClock(client: Client) {
  const page = await client.page()
  await page.clock.install()
  // Timers that were started before can't be moved, and the page can't even stop them any more.
  await page.reload()

  /** Whatever was sent before has had the time for its answer. By a socket, because that waits for no other request. */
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
    /** Timers that are due within the same five seconds run once, in their order, as after a short sleep. */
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
