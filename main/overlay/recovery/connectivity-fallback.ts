import type { OverlayTarget } from '../../../bridge'
import type { ConnectivityFallback } from '../backends/backend'
import { startRung } from '../connect/rung-start'
import type { OverlayMachine } from '../machine'
import type { RunningCore } from '../running-core'

/** Used when binding to a fixed network device fails. Without the binding, the system chooses the device. */
const sourceBindFallback: ConnectivityFallback = {
  reason: 'source_bind_addr_unavailable',
  args: ['--bind-device=false'],
}

/** A fallback is tried only once for each target, and never if the user has set arguments for the core. */
const mayTryFallback = (overlay: OverlayMachine, core: RunningCore) =>
  !overlay.connectivityFallbackAttempted && !core.customArgs

async function restartWith(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  { reason, args }: ConnectivityFallback,
) {
  overlay.connectivityFallbackAttempted = true
  overlay.connectivityFallbackArgs = args
  overlay.note('connection_fallback', { reason, rung: core.rung })
  const isCurrent = overlay.watchGeneration()
  await overlay.teardown()
  if (isCurrent()) await startRung(overlay, target, core.rung)
}

/** Called when a rung doesn't connect. If the backend knows a fallback, restarts the rung with it and returns true. */
export async function tryConnectivityFallback(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
): Promise<boolean> {
  const fallback = mayTryFallback(overlay, core) && core.backend.connectivityFallback?.()
  if (!fallback) return false
  overlay.history.endStep('compatibility_retry')
  await restartWith(overlay, target, core, fallback)
  return true
}

/** Called when a core has exited because it couldn't bind its source address. Returns whether the rung is restarted. */
export async function trySourceBindFallback(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
): Promise<boolean> {
  if (!mayTryFallback(overlay, core)) return false
  await restartWith(overlay, target, core, sourceBindFallback)
  return true
}

const isOnTrial = (overlay: OverlayMachine) =>
  overlay.connectivityFallbackArgs.length > 0 && !overlay.connectivityFallbackProven

/** Called when the room is online. Fallback arguments that were on trial are kept for this target. */
export function proveFallback(overlay: OverlayMachine) {
  if (!isOnTrial(overlay)) return
  overlay.connectivityFallbackProven = true
  overlay.note('connection_fallback_result', { result: 'connected' })
}

/** Called when a rung has timed out. Fallback arguments that were on trial didn't help and are dropped. */
export function dropUnprovenFallback(overlay: OverlayMachine) {
  if (!isOnTrial(overlay)) return
  overlay.connectivityFallbackArgs = []
  overlay.note('connection_fallback_result', { result: 'failed' })
}
