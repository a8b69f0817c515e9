import type { OverlayTarget } from '../../../bridge'
import type { ConnectivityFallback } from '../backends/backend'
import { startRung } from '../connect/rung-start'
import type { OverlayMachine } from '../machine'
import type { RunningCore } from '../running-core'

/** Binding to a fixed network device is what fails; without it the system chooses the way. */
const sourceBindFallback: ConnectivityFallback = {
  reason: 'source_bind_addr_unavailable',
  args: ['--bind-device=false'],
}

/** One remedy for a target, and none against arguments that the user chose. */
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

/** For a rung that doesn't connect: true when the backend knew a remedy and the rung starts again with it. */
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

/** For a core that exited because it couldn't bind its source address. */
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

/** The room got online: arguments on trial stay for this target. */
export function proveFallback(overlay: OverlayMachine) {
  if (!isOnTrial(overlay)) return
  overlay.connectivityFallbackProven = true
  overlay.note('connection_fallback_result', { result: 'connected' })
}

/** A rung timed out all the same: arguments on trial go. */
export function dropUnprovenFallback(overlay: OverlayMachine) {
  if (!isOnTrial(overlay)) return
  overlay.connectivityFallbackArgs = []
  overlay.note('connection_fallback_result', { result: 'failed' })
}
