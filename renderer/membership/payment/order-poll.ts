import type { Order } from '@vostrala/api/records/commerce'
import { api } from '../../core/api'
import { CHECKOUT_LIMIT_MS } from '../../core/api/families'
import { useLatest } from '../../core/data'
import { inTime } from '../../core/request'

const POLL_MS = 2000

/** Asks for one order's status until it is stopped. The next request waits for the last answer, but not for long. */
export function useOrderPoll(paused: () => boolean) {
  const latest = useLatest()

  function start(orderNo: string, answered: (reply: Order) => void) {
    const poll = latest.begin()
    let asking = false
    // `pollWhileVisible` would stop while the user pays in another window or on the phone.
    const timer = setInterval(async () => {
      if (asking || paused()) return
      asking = true
      const asked = api.getOrder(orderNo).then((reply) => {
        if (reply?.order && !poll.aborted && !paused()) answered(reply)
      })
      // After this time, the next request may start. This one goes on: a slow server may need longer for every answer.
      await inTime(asked, CHECKOUT_LIMIT_MS).catch(() => {})
      asking = false
    }, POLL_MS)
    poll.addEventListener('abort', () => clearInterval(timer))
  }

  return { start, stop: latest.end }
}
