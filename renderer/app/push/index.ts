import type { PushType } from '@vostrala/ws-protocol'
import { notifyResourceChange, refreshResources } from '../../core/data'
import { refreshMe } from '../../core/session'
import { onSocketMessage } from '../../core/socket'
import { pushHandlers } from './handlers'
import { clearInvalidations } from './invalidation-queue'

/** Hands the server's pushes to the features that they concern, and refreshes the data that has changed. */
export { dismissEventReminder, eventReminder, titleAwardNotice, titleAwards } from './notices'

const TICK_MS = 60_000

/** Refreshes stale data, because some changes come without a push. */
function refreshStale(): void {
  void refreshResources(null, true)
  refreshMe().catch(() => {})
  notifyResourceChange(['pricing', 'room-events'])
}

/** Called before the socket connects, so that the first message isn't missed. Returns a function that stops it. */
export function startPushRouting(): () => void {
  const unsubscribe = onSocketMessage((frame) => {
    // The compiler can't know that the handler found by this type takes exactly this push.
    if (Object.hasOwn(pushHandlers, frame.type)) pushHandlers[frame.type as PushType](frame as never)
  })
  const tick = setInterval(refreshStale, TICK_MS)
  return () => {
    unsubscribe()
    clearInterval(tick)
    clearInvalidations()
  }
}
