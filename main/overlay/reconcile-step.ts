import type { OverlayTarget } from '../../bridge'
import type { CoreSample } from './backends/backend'
import { goOnline, keepConnecting, loseTransport, stayOnline } from './connect/connection'
import { startInitialRung } from './connect/rung-start'
import { applySample, enableBroadcast, settleNicMetric } from './connect/sampling'
import type { OverlayMachine } from './machine'
import { tryHotSwapRelays } from './quality/relay-hot-swap'
import { handleCoreExit } from './recovery/core-exit'
import { handleStatusLoss, noteHealthyStatus, startStatusRecovery } from './recovery/status-recovery'
import type { RunningCore } from './running-core'
import { changedTraits, traitsOf } from './target'

const TRANSPORT_GRACE_MS = 10_000
/** All players depend on the host's connection, so it gets more time to come back. */
const HOST_TRANSPORT_GRACE_MS = 30_000

/*
 * The state machine. One step runs at a time, every 2 s and after every change of target. It moves the room network
 * from its current state towards the wanted one. Each function below makes one of its decisions.
 *
 *   phase             ends when                                         → next phase
 *   off               a room is wanted                                  → preparing
 *   preparing         backend and machine are ready                     → connecting
 *                     something prevents the start                      → failed
 *   connecting        a peer is reached                                 → online, or degraded on a later rung
 *                     the rung's time is over                           → connecting on the next rung, else failed
 *   online, degraded  the transport stays away, or the core exited      → connecting
 *                     UDP loses too much                                → degraded
 *   failed            its pause is over and nothing blocks the start    → preparing
 *   any with a core   the status was unreadable for 30 s                → unknown; 30 s later a new start
 *   any               no room is wanted and everything is down          → off
 *
 * Another target may be wanted after every wait. So each function that has waited checks `watchGeneration` before it
 * goes on. If the target has changed, the step ends, and the next one follows at once.
 */
export async function reconcileStep(overlay: OverlayMachine): Promise<void> {
  const target = overlay.desired
  const core = overlay.running
  if (!target) return goOff(overlay)
  if (overlay.restartRequested) return restartOnRequest(overlay, target)
  if (!core) return startWhenAllowed(overlay, target)
  if (changedTraits(core, traitsOf(target)).length > 0) return replaceCore(overlay, target, core)
  return watchCore(overlay, target, core)
}

async function goOff(overlay: OverlayMachine) {
  overlay.restartRequested = false
  overlay.blockedByMissingBackend = false
  overlay.blockedBySystemApproval = false
  if (overlay.running || overlay.startingBackend) await overlay.teardown()
  if (overlay.desired) return
  if (overlay.state.phase !== 'off' || overlay.state.roomId) overlay.resetState()
  overlay.stopTimer()
}

async function restartOnRequest(overlay: OverlayMachine, target: OverlayTarget) {
  const isCurrent = overlay.watchGeneration()
  overlay.restartRequested = false
  await overlay.teardown().catch((error: unknown) => {
    console.warn('[overlay] 手动恢复时核心停止未完成', error)
  })
  if (isCurrent()) await startStatusRecovery(overlay, target, true)
}

async function replaceCore(overlay: OverlayMachine, target: OverlayTarget, core: RunningCore) {
  const isCurrent = overlay.watchGeneration()
  const isRotation = changedTraits(core, traitsOf(target)).every((trait) => trait === 'epoch')
  if (isRotation && (await tryHotSwapRelays(overlay, core, target))) return
  if (!isCurrent()) return
  await overlay.teardown()
  if (!isCurrent()) return
  overlay.notBefore = 0
  await startInitialRung(overlay, target)
}

async function startWhenAllowed(overlay: OverlayMachine, target: OverlayTarget) {
  if (overlay.statusRecoveryExhausted) return
  const isBlocked = overlay.blockedBySystemApproval || overlay.blockedByMissingBackend
  if (isBlocked && !(await liftBlocks(overlay, target))) return
  if (overlay.now() < overlay.notBefore) return
  if (overlay.statusRecoveryActive) await startStatusRecovery(overlay, target)
  else await startInitialRung(overlay, target)
}

/** Checks whether the user has removed what prevents the start. No event reports this, so every step checks it. */
async function liftBlocks(overlay: OverlayMachine, target: OverlayTarget): Promise<boolean> {
  const isCurrent = overlay.watchGeneration()
  if (overlay.blockedBySystemApproval) {
    const isPending = (await overlay.host.approvalPending?.().catch(() => true)) ?? true
    if (isPending || !isCurrent()) return false
  }
  if (overlay.blockedByMissingBackend) {
    const findings = (await overlay.backends.get(target.lease.provider)?.probe()) ?? []
    const isMissing = findings.some(
      ({ code, severity }) => code === 'backend_missing' && severity === 'error',
    )
    if (isMissing || !isCurrent()) return false
  }
  overlay.liftPauses()
  overlay.update({ diagnostics: [] })
  return true
}

/** Reads the running core and reacts to the first thing that is wrong with it: the order matters. */
async function watchCore(overlay: OverlayMachine, target: OverlayTarget, core: RunningCore) {
  const isCurrent = overlay.watchGeneration()
  const sampledAt = overlay.now()
  const sample = await core.backend.sample()
  if (!isCurrent()) return

  const alive = core.backend.alive()
  if (alive === null || (alive && !sample)) return handleStatusLoss(overlay, target, core, sampledAt)
  const isReady = Boolean(sample?.virtualIp) && sample?.virtualIpReady !== false
  const isConnected = isReady && (core.rungPeers.length === 0 || hasTransport(sample))

  noteReadableStatus(core, overlay.now())
  if (overlay.statusRecoveryExhausted) {
    if (!alive || !isConnected) return
    overlay.statusRecoveryExhausted = false
  }
  if (!alive || !sample) {
    overlay.statusHealthySince = null
    return handleCoreExit(overlay, target, core)
  }
  noteHealthyStatus(overlay, overlay.now())
  if (overlay.state.phase === 'unknown' || overlay.state.errorClass === 'status_recovery_exhausted')
    overlay.update({ phase: 'connecting', error: null, errorClass: '' })

  if (isReady && !core.localReady) {
    core.localReady = true
    void settleNicMetric(overlay, target, core)
    void enableBroadcast(overlay, target, core, sample.virtualIp)
  }

  if (core.online && !isConnected) {
    core.disconnectedAt ??= sampledAt
    const grace = target.isHost ? HOST_TRANSPORT_GRACE_MS : TRANSPORT_GRACE_MS
    if (overlay.now() - core.disconnectedAt < grace) {
      applySample(overlay, core, sample)
      overlay.history.sample(sample, overlay.state)
      return
    }
    loseTransport(overlay, core, core.disconnectedAt)
  }
  if (!isConnected) return keepConnecting(overlay, target, core, sample, isReady)
  core.disconnectedAt = null
  return core.online ? stayOnline(overlay, target, core, sample) : goOnline(overlay, target, core, sample)
}

const hasTransport = (sample: CoreSample | null) =>
  sample?.transportConnected ?? (sample?.peers.length ?? 0) > 0

/** Extends the rung's time by the time for which the core's status was unreadable. */
function noteReadableStatus(core: RunningCore, now: number) {
  if (core.statusUnknownAt === null) return
  core.rungStartedAt += now - core.statusUnknownAt
  core.statusUnknownAt = null
}
