import type { OverlayErrorClass, OverlayFinding, OverlayTarget } from '../../../bridge'
import { emitReport } from '../connect/join-report'
import { backoffDelay, type OverlayMachine } from '../machine'
import { coreGone, type RunningCore } from '../running-core'
import { trySourceBindFallback } from './connectivity-fallback'
import { classifyCoreFailure } from './core-failure'
import { recoverFromPortConflict } from './port-recovery'

/** Called when the core has exited by itself. Reports the cause and reconnects, unless the core's files are missing. */
export async function handleCoreExit(overlay: OverlayMachine, target: OverlayTarget, core: RunningCore) {
  const isCurrent = overlay.watchGeneration()
  const tail = core.backend.tail()
  let errorClass: OverlayErrorClass = classifyCoreFailure(tail)
  let findings: OverlayFinding[] = []
  if (errorClass === 'unknown') {
    const probed = await core.backend.probe()
    if (!isCurrent()) return
    const cause = probed.find((finding) => finding.severity === 'error')
    errorClass = cause?.code ?? 'core_unexpected_exit'
    if (cause) findings = probed
  }

  const onlineFor = core.onlineAt === null ? null : overlay.now() - core.onlineAt
  overlay.history.event('core_exited', { error_class: errorClass })
  overlay.trace('core_exited', {
    error_class: errorClass,
    online: core.online,
    rung: core.rung,
    online_s: onlineFor === null ? null : Math.floor(onlineFor / 1000),
    retry_in_ms: backoffDelay(overlay.retryFailures + 1),
  })
  emitReport(overlay, target, core, 'failed', {
    errorClass,
    findings,
    ...(core.online && { elapsedMs: 0 }),
  })

  if (errorClass === 'port_conflict' && (await recoverFromPortConflict(overlay, 'core_exit', tail))) return
  if (errorClass === 'source_bind_addr_unavailable' && (await trySourceBindFallback(overlay, target, core)))
    return

  await overlay.teardown()
  if (!isCurrent()) return
  if (errorClass === 'backend_missing') {
    overlay.blockedByMissingBackend = true
    overlay.update({
      ...coreGone,
      phase: 'failed',
      error: findings[0]?.message ?? '缺少组网组件，请恢复后重试',
      errorClass,
      diagnostics: findings,
    })
    return
  }
  overlay.backoff()
  overlay.update({ ...coreGone, phase: 'connecting', error: '组网进程退出，正在重连', errorClass })
}
