import type { Order } from '@vostrala/api/records/commerce'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'

const POLL_MS = 2000

/** Asks for one order's status until it is stopped, one request at a time. */
export function useOrderPoll(paused: () => boolean) {
  const latest = useLatest()

  function start(orderNo: string, answered: (reply: Order) => void) {
    const poll = latest.begin()
    let asking = false
    // Not `pollWhileVisible`: the user pays in another window, or on the phone.
    const timer = setInterval(async () => {
      if (asking || paused()) return
      asking = true
      const reply = await api.getOrder(orderNo).catch(() => undefined)
      asking = false
      if (reply?.order && !poll.aborted && !paused()) answered(reply)
    }, POLL_MS)
    poll.addEventListener('abort', () => clearInterval(timer))
  }

  return { start, stop: latest.end }
}
