import type { Order } from '@vostrala/api/records/commerce'
import { onScopeDispose } from 'vue'
import { api } from '../../core/api'

const POLL_MS = 2000

/** Asks for one order's status until it is stopped, one request at a time. */
export function useOrderPoll(paused: () => boolean) {
  let current: ReturnType<typeof setInterval> | undefined

  function stop() {
    clearInterval(current)
    current = undefined
  }

  function start(orderNo: string, answered: (reply: Order) => void) {
    stop()
    let asking = false
    // Not `pollWhileVisible`: the user pays in another window, or on the phone.
    const timer = setInterval(async () => {
      if (asking || paused()) return
      asking = true
      const reply = await api.getOrder(orderNo).catch(() => undefined)
      asking = false
      if (reply?.order && current === timer && !paused()) answered(reply)
    }, POLL_MS)
    current = timer
  }

  onScopeDispose(stop)
  return { start, stop }
}
