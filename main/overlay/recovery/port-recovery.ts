import type { OverlayFinding } from '../../../bridge'
import type { OverlayMachine } from '../machine'
import { coreGone } from '../running-core'

const EVIDENCE_LINES = 5

/**
 * Clears away all cores after a port conflict, because the port is mostly held by a core left over from an earlier run.
 * This is done once for each target, whose cores then use random ports. Returns whether it was done now.
 */
export async function recoverFromPortConflict(
  overlay: OverlayMachine,
  stage: 'core_exit' | 'core_start',
  evidence: string[],
  findings?: OverlayFinding[],
): Promise<boolean> {
  if (overlay.portConflictCleanupAttempted) return false
  overlay.portConflictCleanupAttempted = true
  overlay.history.event('port_conflict_cleanup', { stage })
  overlay.trace('port_conflict_cleanup', { stage, evidence: evidence.slice(-EVIDENCE_LINES) })

  const isCurrent = overlay.watchGeneration()
  await overlay.teardown().catch((error: unknown) => {
    console.warn('[overlay] 端口冲突清理时停止核心未完成', error)
  })
  await overlay.host.cleanup().catch((error: unknown) => {
    console.warn('[overlay] 端口冲突后的本机清理失败', error)
  })
  if (!isCurrent()) return true

  overlay.notBefore = 0
  // With a new generation, `reconcile` runs the next step at once instead of at the next tick.
  overlay.targetGeneration += 1
  overlay.update({
    ...coreGone,
    phase: 'connecting',
    error: '端口冲突，正在清理后重试',
    errorClass: 'port_conflict',
    ...(findings && { diagnostics: findings }),
  })
  return true
}
