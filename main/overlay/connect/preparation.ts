import type { OverlayFinding, OverlayPhase, OverlayTarget } from '../../../bridge'
import type { OverlayBackend } from '../backends/backend'
import { messageOf } from '../error-message'
import type { HistoryStep } from '../history/history-records'
import type { OverlayMachine } from '../machine'
import { classifyCoreFailure } from '../recovery/core-failure'
import { emitReport } from './join-report'

const progressSteps: Record<string, HistoryStep> = {
  正在连接组网服务: 'helper_connect',
  正在检查本机网络环境: 'host_prepare',
  '正在抑制「发现新网络」弹窗': 'network_discovery_setup',
  正在为组网放行防火墙: 'firewall_setup',
}

const firstError = (findings: OverlayFinding[]) => findings.find((finding) => finding.severity === 'error')

/**
 * Prepares the machine for a new attempt and returns the findings. Returns null if the attempt ends here, because the
 * target has changed or because of an obstacle, which is then already published and reported.
 */
export async function prepareAttempt(
  overlay: OverlayMachine,
  target: OverlayTarget,
  backend: OverlayBackend,
  failedPhase: OverlayPhase,
  isCurrent: () => boolean,
): Promise<OverlayFinding[] | null> {
  const { history } = overlay

  function end(phase: OverlayPhase, error: string, errorClass: string, findings: OverlayFinding[]) {
    overlay.update({ phase, error, errorClass, diagnostics: findings })
    emitReport(overlay, target, null, 'failed', { errorClass, findings })
    return null
  }

  history.step('backend_probe')
  const findings = await backend.probe()
  if (!isCurrent()) return null
  const missing = firstError(findings)
  if (missing) {
    history.endStep('blocked')
    const isGone = missing.code === 'backend_missing'
    if (isGone) overlay.blockedByMissingBackend = true
    else overlay.backoff()
    return end(isGone ? 'failed' : failedPhase, missing.message, missing.code, findings)
  }

  history.step('host_prepare')
  let prepared: OverlayFinding[]
  try {
    prepared = await overlay.host.satisfy(target.lease.requirements, (text) => {
      if (!isCurrent() || overlay.state.phase !== 'preparing') return
      history.step(progressSteps[text] ?? 'host_prepare_other')
      overlay.update({ error: text })
    })
  } catch (error) {
    if (!isCurrent()) return null
    history.endStep('failed')
    const message = messageOf(error)
    const known = classifyCoreFailure([message])
    overlay.backoff()
    return end(failedPhase, message, known === 'unknown' ? 'host_prepare_failed' : known, findings)
  }
  if (!isCurrent()) return null

  const all = [...findings, ...prepared]
  const obstacle = firstError(prepared)
  history.endStep(obstacle ? 'blocked' : 'completed')
  if (!obstacle) return all
  const needsUser = obstacle.code === 'needs_system_approval'
  if (needsUser) overlay.blockedBySystemApproval = true
  else overlay.backoff()
  return end(needsUser ? 'failed' : failedPhase, obstacle.message, obstacle.code, all)
}
