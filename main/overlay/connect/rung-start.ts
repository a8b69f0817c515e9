import type { LadderRung } from '@vostrala/api/records/net'
import type { OverlayFinding, OverlayTarget } from '../../../bridge'
import type { OverlayBackend } from '../backends/backend'
import { splitCoreArgs } from '../backends/command-line'
import { messageOf } from '../error-message'
import type { OverlayMachine } from '../machine'
import { classifyCoreFailure } from '../recovery/core-failure'
import { portConflictFindings } from '../recovery/port-findings'
import { recoverFromPortConflict } from '../recovery/port-recovery'
import { coreGone, newRunningCore, rungInUse } from '../running-core'
import { sameOverlayTarget, traitsOf } from '../target'
import { emitReport } from './join-report'
import { effectiveLadder, findEnhancedTcpRungIndex, QOS_RUNG_NAME } from './ladder'
import { prepareAttempt } from './preparation'

const spawnBlocked: OverlayFinding = {
  code: 'core_spawn_blocked',
  severity: 'error',
  message: '组网核心被安全软件或系统策略拦截无法启动，请在杀毒软件或 Windows 安全中心中放行并添加信任后重试',
  fixable: false,
}

export async function startInitialRung(overlay: OverlayMachine, target: OverlayTarget) {
  const { roomId, forcedRelay, transportProto } = traitsOf(target)
  const lock = overlay.qosFallbackLock
  if (lock?.roomId === roomId && overlay.now() < lock.until && forcedRelay && transportProto === 'auto') {
    const index = findEnhancedTcpRungIndex(target)
    if (index >= 0) return startRung(overlay, target, index, { name: QOS_RUNG_NAME })
  }
  return startRung(overlay, target, 0)
}

interface StartOptions {
  /** Set during a status recovery. A failed start keeps the phase `connecting`, because the recovery tries again. */
  recovering?: boolean
  name?: string
}

/**
 * Starts the rung at `index`. The first rung and the relay rung named `QOS_RUNG_NAME` also begin a new attempt and
 * prepare the machine. The code up to the first state change is synchronous, so that `want` can already return the new
 * state.
 */
export async function startRung(
  overlay: OverlayMachine,
  target: OverlayTarget,
  index: number,
  { recovering = false, name }: StartOptions = {},
) {
  if (overlay.maintenance || !sameOverlayTarget(overlay.desired, target)) return
  const isCurrent = overlay.watchGeneration()
  const failedPhase = recovering ? 'connecting' : 'failed'
  const { roomId, provider, epoch, forcedRelay, transportProto } = traitsOf(target)
  const room = { roomId, provider, epoch, forcedRelay }

  const backend = overlay.backends.get(provider)
  if (!backend) {
    overlay.update({
      ...room,
      phase: failedPhase,
      error: `这个客户端不支持 ${provider} 组网，请更新后再试`,
      errorClass: 'unsupported_provider',
    })
    return
  }
  if (overlay.startingBackend && overlay.startingBackend !== backend) {
    await overlay.teardown()
    if (!isCurrent()) return
  }

  const rung = effectiveLadder(target)[index]
  if (!rung) {
    const error =
      transportProto === 'auto'
        ? '服务端没有下发可用的连接方式'
        : `服务端没有下发 ${transportProto.toUpperCase()} 入口，请把入网协议改回「听从下发」`
    overlay.update({ ...room, phase: failedPhase, error, errorClass: 'no_ladder' })
    return
  }

  const place = { ...room, rung: index, rungName: name ?? rung.name, error: null, errorClass: '' }
  let findings: OverlayFinding[] = []
  if (index === 0 || name === QOS_RUNG_NAME) {
    overlay.history.begin(roomId)
    overlay.attemptGeneration = overlay.targetGeneration
    overlay.attemptStartedAt = overlay.now()
    // For the same room, the last findings stay until there are new ones. Otherwise their button would flicker.
    const diagnostics = overlay.state.roomId === roomId ? overlay.state.diagnostics : []
    overlay.update({ ...coreGone, ...place, phase: 'preparing', diagnostics })
    const prepared = await prepareAttempt(overlay, target, backend, failedPhase, isCurrent)
    if (!prepared) return
    findings = prepared
  }
  overlay.update({ ...coreGone, ...place, phase: 'connecting', diagnostics: findings })

  overlay.history.step('core_start')
  overlay.startingBackend = backend
  try {
    await launch(overlay, target, backend, rung)
  } catch (error) {
    if (isCurrent()) await handleStartFailure(overlay, target, failedPhase, findings, messageOf(error))
    return
  }
  if (!isCurrent()) {
    // The target has changed during the start, so nobody needs this core any more.
    await overlay.teardown()
    return
  }

  overlay.history.endStep('completed')
  overlay.history.step('wait_virtual_ip')
  overlay.running = newRunningCore(backend, target, rungInUse(rung, index, place.rungName), overlay.now())
  overlay.startingBackend = null
  noteMissingJobObject(overlay)
  overlay.update({ commands: backend.commands?.() ?? null })
}

function launch(overlay: OverlayMachine, target: OverlayTarget, backend: OverlayBackend, rung: LadderRung) {
  const { latencyFirst, customArgs } = traitsOf(target)
  const randomizePort = target.lease.transport.randomize_port === true || overlay.portConflictCleanupAttempted
  const args = [...splitCoreArgs(customArgs), ...overlay.connectivityFallbackArgs]
  return backend.start(target.lease.config, rung, randomizePort, latencyFirst, args)
}

function noteMissingJobObject(overlay: OverlayMachine) {
  const reason = overlay.host.coreJobError()
  if (!reason) return
  const message = `组网核心没有连坐兜底，客户端被强制结束后可能残留：${reason}`
  overlay.addFindings([{ code: 'core_unsupervised', severity: 'warn', message, fixable: false }])
}

async function handleStartFailure(
  overlay: OverlayMachine,
  target: OverlayTarget,
  phase: 'connecting' | 'failed',
  prepared: OverlayFinding[],
  message: string,
) {
  const errorClass = classifyCoreFailure([message])
  const isBlocked = errorClass === 'core_spawn_blocked'
  const ports = errorClass === 'port_conflict' ? portConflictFindings([message]) : []
  const findings = isBlocked ? [spawnBlocked] : ports.length > 0 ? ports : prepared
  emitReport(overlay, target, null, 'failed', { errorClass, findings })

  if (errorClass === 'port_conflict') {
    if (await recoverFromPortConflict(overlay, 'core_start', [message], findings)) return
  }
  overlay.backoff()
  overlay.update({
    phase,
    error: isBlocked ? spawnBlocked.message : message,
    errorClass,
    diagnostics: findings,
  })
}
