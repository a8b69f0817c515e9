import { onScopeDispose } from 'vue'
import { bridge } from '../core/bridge'
import { enter, enterReady } from './enter-network'
import { leave, leaveInBackground } from './leave-network'
import { enqueueNetTrace, reportJoin } from './net-traces'
import { mirror, publicOverlayState } from './overlay-state'

let holders = 0
let subscriptions: (() => void)[] = []

function follow() {
  const { overlay } = bridge()
  let told = false
  subscriptions = [
    overlay.onStateChange((state) => {
      told = true
      mirror().state = state
    }),
    overlay.onReport(reportJoin),
    overlay.onTrace(enqueueNetTrace),
  ]
  overlay
    .state()
    .then((state) => {
      // If a change was pushed before this answer came, the answer is outdated.
      if (!told) mirror().state = state
    })
    .catch(() => {})
}

/** Gives a view access to the room's network. The state is updated as long as any caller's scope lives. */
export function useOverlay() {
  if (holders++ === 0) follow()
  onScopeDispose(() => {
    if (--holders === 0) for (const unsubscribe of subscriptions) unsubscribe()
  })
  return { state: publicOverlayState, enter, enterReady, leave, leaveInBackground }
}
