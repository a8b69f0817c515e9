import type { OverlayTarget } from '../../../bridge'
import { emitReport } from '../connect/join-report'
import { startRung } from '../connect/rung-start'
import type { OverlayMachine } from '../machine'
import { PeerLatencySettler } from '../quality/latency-settler'
import { coreGone, nothingMeasured, type RunningCore } from '../running-core'

const UNKNOWN_AFTER_MS = 30_000
const RECOVER_AFTER_MS = 60_000
/** If reading the status took longer than this, the machine was asleep. */
const STALL_MS = 120_000
const MOST_RECOVERIES = 3
const FIRST_DELAY_MS = 5_000
const HEALTHY_AFTER_MS = 30_000

/*
 * The core may keep running while its status can't be read. After 30 s the phase becomes `unknown`. After 60 s the core
 * is restarted, up to three times. Then only a retry by the user, a new target or a readable status helps.
 */

export function resetStatusRecovery(overlay: OverlayMachine) {
  overlay.statusRecoveryActive = false
  overlay.statusRecoveryAttempts = 0
  overlay.statusRecoveryExhausted = false
  overlay.statusHealthySince = null
}

/** Called each time the status was readable. After 30 s of this, the recovery attempts are counted from zero again. */
export function noteHealthyStatus(overlay: OverlayMachine, now: number) {
  overlay.statusHealthySince ??= now
  if (now - overlay.statusHealthySince >= HEALTHY_AFTER_MS) resetStatusRecovery(overlay)
}

/** Schedules the next recovery attempt after a pause, or gives up if there were too many. */
function queueStatusRecovery(overlay: OverlayMachine, target: OverlayTarget, core: RunningCore | null) {
  if (overlay.statusRecoveryAttempts >= MOST_RECOVERIES) return giveUp(overlay, target, core)
  overlay.notBefore = overlay.now() + FIRST_DELAY_MS * 2 ** overlay.statusRecoveryAttempts
  overlay.update({ ...coreGone, phase: 'connecting', error: null, errorClass: 'status_recovering' })
}

/** Publishes and reports that the recovery has failed and the user has to retry. */
function giveUp(overlay: OverlayMachine, target: OverlayTarget, core: RunningCore | null) {
  const now = overlay.now()
  overlay.statusRecoveryExhausted = true
  overlay.update({
    ...nothingMeasured,
    phase: 'failed',
    error: '暂时无法恢复连接，请点击重试；仍失败请重启客户端或联系客服',
    errorClass: 'status_recovery_exhausted',
  })
  const unknownSince = core?.statusUnknownAt ?? now
  emitReport(overlay, target, core, 'failed', {
    errorClass: 'status_recovery_exhausted',
    elapsedMs: now - unknownSince,
  })
}

/** Starts the room from the first rung. An attempt requested by the user (`manual`) doesn't count towards the limit. */
export async function startStatusRecovery(overlay: OverlayMachine, target: OverlayTarget, manual = false) {
  const isCurrent = overlay.watchGeneration()
  if (!manual) overlay.statusRecoveryAttempts += 1
  try {
    await startRung(overlay, target, 0, { recovering: true })
  } catch (error) {
    console.warn('[overlay] 状态失联后的恢复启动失败', error)
  }
  if (overlay.running || !isCurrent()) return
  // The state already says how the user can remove the block. "Recovering" would replace that text and stay for ever.
  if (overlay.blockedByMissingBackend || overlay.blockedBySystemApproval) return
  queueStatusRecovery(overlay, target, null)
}

/** Called when the core's status can't be read. `sampledAt` is the time when the reading began. */
export async function handleStatusLoss(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  sampledAt: number,
) {
  const now = overlay.now()
  overlay.statusHealthySince = null
  if (now - sampledAt >= STALL_MS) {
    core.statusUnknownAt = now
    core.rungStartedAt = now
    return
  }
  const unknownSince = (core.statusUnknownAt ??= sampledAt)
  const unknownFor = now - unknownSince
  if (overlay.statusRecoveryExhausted) return

  if (unknownFor >= UNKNOWN_AFTER_MS && overlay.state.phase !== 'unknown') {
    overlay.trace('status_unknown', { online: core.online, rung: core.rung })
    if (core.online) {
      core.rungStartedAt = unknownSince
      // When the room is back, its report must tell how long it was away, not how long the room has existed.
      overlay.attemptStartedAt = unknownSince
    }
    Object.assign(core, {
      online: false,
      onlineAt: null,
      disconnectedAt: null,
      lastSample: null,
      latency: new PeerLatencySettler(),
    })
    overlay.update({ ...nothingMeasured, phase: 'unknown', error: null, errorClass: 'status_unavailable' })
  }
  if (unknownFor < RECOVER_AFTER_MS) return

  overlay.statusRecoveryActive = true
  if (overlay.statusRecoveryAttempts >= MOST_RECOVERIES) {
    // The core keeps running, because its status may still become readable again.
    queueStatusRecovery(overlay, target, core)
    return
  }
  emitReport(overlay, target, core, 'failed', { errorClass: 'status_unavailable', elapsedMs: unknownFor })
  const isCurrent = overlay.watchGeneration()
  await overlay.teardown().catch((error: unknown) => {
    console.warn('[overlay] 状态失联后的核心停止未完成', error)
  })
  if (isCurrent()) queueStatusRecovery(overlay, target, null)
}
