import type { PushType } from '@vostrala/ws-protocol'
import { notifyResourceChange, refreshResources } from '../../core/data'
import { refreshMe } from '../../core/session'
import { onSocketMessage } from '../../core/socket'
import { pushHandlers } from './handlers'
import { clearInvalidations } from './invalidation-queue'

/** Brings what the server pushes to the data and the features that it concerns. */
export { dismissEventReminder, eventReminder, titleAwardNotice, titleAwards } from './notices'

const TICK_MS = 60_000

/** Catches up with what changed without a push. */
function refreshStale(): void {
  void refreshResources(null, true)
  refreshMe().catch(() => {})
  notifyResourceChange(['pricing', 'room-events'])
}

/** Starts before the socket connects, so that its first frame is heard; returns what stops it. */
export function startPushRouting(): () => void {
  const unsubscribe = onSocketMessage((frame) => {
    // The compiler doesn't see that the type chooses the handler for this very push.
    if (Object.hasOwn(pushHandlers, frame.type)) pushHandlers[frame.type as PushType](frame as never)
  })
  const tick = setInterval(refreshStale, TICK_MS)
  return () => {
    unsubscribe()
    clearInterval(tick)
    clearInvalidations()
  }
}
