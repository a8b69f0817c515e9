import { isIPv4 } from 'node:net'
import { initialOverlayState, type OverlayState, type OverlayTarget } from '../../bridge'
import type { OverlayHost } from '../helper'
import { systemClock, type Clock } from '../system/clock'
import type { OverlayBackend } from './backends/backend'
import type { Barrier } from './barrier'
import { effectiveLadder } from './connect/ladder'
import { OverlayHistory } from './history/history'
import { ReconcileLoop } from './reconcile-loop'
import { resetStatusRecovery } from './recovery/status-recovery'
import { parseRelayEndpoints } from './relay-endpoints'
import { keepsQosLock, sameOverlayTarget, traitsOf } from './target'

const MOST_SECRETS = 16

/** The part of the controller that the rest of the client may use. */
export type RoomNetwork = Omit<OverlayController, keyof ReconcileLoop> & Pick<OverlayController, 'on' | 'off'>

/**
 * Keeps this machine's room network in line with the wanted target. Here is what the rest of the client may call. The
 * decisions are made in `reconcile-step.ts`.
 */
export class OverlayController extends ReconcileLoop {
  private testingPeer = false
  private readonly secrets = new Set<string>()

  constructor(backends: OverlayBackend[], host: OverlayHost, clock: Clock = systemClock) {
    super(backends, host, clock)
  }

  ids = () => [...this.backends.keys()]
  current = (): OverlayState => this.state
  diagnose = (requirements: Record<string, unknown>) => this.host.diagnose(requirements)
  initialize = () => this.host.initialize()
  dispose = () => this.shutdown()

  /** Records which room is wanted and begins a step. Returns at once, with the state at this moment. */
  want(target: OverlayTarget | null, retry = false): OverlayState {
    const before = this.desired
    const isBlocked =
      this.statusRecoveryExhausted || this.blockedByMissingBackend || this.blockedBySystemApproval
    const isForced = target !== null && retry && isBlocked
    if (isForced || !sameOverlayTarget(target, before)) {
      this.startOver(target, isForced)
      if (isForced) {
        this.statusRecoveryActive = true
        this.restartRequested = true
        this.update({ phase: 'preparing', error: null, errorClass: '' })
      }
      this.recordTarget(before, target, isForced)
    }
    // An equal target replaces the old one, too, because its lease is newer.
    this.desired = target
    if (target) this.rememberSecret(target.lease.config.network_secret)
    this.ensureTimer()
    void this.reconcile()
    this.admitCoreGone()
    return this.state
  }

  private rememberSecret(secret: unknown) {
    if (typeof secret !== 'string') return
    this.secrets.delete(secret)
    this.secrets.add(secret)
    if (this.secrets.size > MOST_SECRETS) this.secrets.delete([...this.secrets][0]!)
  }

  /** The secrets of the last networks. The core's log contains them long after a room was left, but no report may. */
  networkSecrets = () => [...this.secrets]

  private startOver(target: OverlayTarget | null, isForced: boolean) {
    this.host.cancelPreparation?.(isForced || target?.roomId !== this.desired?.roomId)
    this.targetGeneration += 1
    this.liftPauses()
    resetStatusRecovery(this)
    this.connectivityFallbackAttempted = false
    this.connectivityFallbackArgs = []
    this.connectivityFallbackProven = false
    this.portConflictCleanupAttempted = false
    if (!keepsQosLock(target, this.qosFallbackLock?.roomId)) this.qosFallbackLock = null
  }

  private recordTarget(before: OverlayTarget | null, target: OverlayTarget | null, retry: boolean) {
    const traits = target && traitsOf(target)
    const choices = {
      retry,
      force_relay: traits?.forcedRelay ?? false,
      latency_first: traits?.latencyFirst ?? false,
      transport: traits?.transportProto ?? 'auto',
    }
    this.history.event('target_changed', choices)
    if (!target) this.history.leave()
    if (before && before.roomId !== target?.roomId) this.trace('leave', {}, before.roomId)
    if (target) {
      const rung0 = effectiveLadder(target)[0]?.name ?? ''
      this.trace('target', { ...choices, epoch: target.lease.epoch, rung0 }, target.roomId)
    }
  }

  /** Leaves the room and waits for the end of its network. Null if another room is running or wanted by now. */
  async leave(roomId?: string): Promise<OverlayState | null> {
    const concerned = this.desired?.roomId ?? this.state.roomId
    if (roomId !== undefined && concerned !== null && concerned !== roomId) return null
    this.want(null)
    const isCurrent = this.watchGeneration()
    for (const isLastPass of [false, true]) {
      while (this.inFlight && isCurrent()) await this.guarded
      if (!isCurrent() || this.desired) return null
      if (!this.running && !this.startingBackend && this.state.phase === 'off') return this.state
      if (!isLastPass) void this.reconcile()
    }
    throw new Error('本机组网尚未停止，请重试退出')
  }

  retryNow() {
    this.liftPauses()
    if (this.desired) void this.reconcile()
  }

  async testPeer(roomId: string, peerIp: string) {
    const { phase, virtualIp, peers } = this.state
    if (this.testingPeer) throw new Error('已有网络测试正在进行')
    if (this.state.roomId !== roomId || !virtualIp || (phase !== 'online' && phase !== 'degraded'))
      throw new Error('请等待本机房间网络连接完成')
    const isTeammate = peers.some((peer) => !peer.entry && peer.virtualIp === peerIp)
    if (!isIPv4(peerIp) || peerIp === virtualIp || !isTeammate) throw new Error('对方尚未连接当前房间网络')
    if (!this.host.testPeer) throw new Error('当前组网服务不支持网络测试，请更新客户端')
    this.testingPeer = true
    try {
      return await this.host.testPeer(peerIp)
    } finally {
      this.testingPeer = false
    }
  }

  setQualityAnchor(roomId: string, ip: string | null) {
    this.qualityAnchor = ip ? { roomId, ip } : null
  }

  /**
   * Stops everything for good, without telling the pages. With `limitMs`, it returns after this time at the latest.
   * Otherwise it throws if the core can't be stopped, but goes on trying, so that the next run finds no old core.
   */
  async shutdown(limitMs?: number, barrier?: Barrier): Promise<void> {
    this.host.cancelPreparation?.()
    this.stopTimer()
    this.desired = null
    this.targetGeneration += 1
    try {
      const stopping = this.stopForGood(limitMs === undefined, barrier)
      if (limitMs === undefined) await stopping
      else await this.within(limitMs, stopping)
    } finally {
      this.removeAllListeners()
    }
  }

  private async stopForGood(keepTrying: boolean, barrier?: Barrier) {
    await this.guarded
    try {
      await this.teardown()
    } catch (error) {
      if (keepTrying) this.ensureTimer()
      throw error
    } finally {
      // `cleanup` ends the helper's connection. Before that, the other controller must have used it to stop its core.
      await barrier?.arrive()
      await this.host.cleanup().catch(() => {})
    }
  }

  private within(limitMs: number, work: Promise<void>): Promise<void> {
    return new Promise((resolve) => {
      const cancel = this.clock.after(limitMs, () => {
        console.warn(`[overlay] 退出清理超过 ${limitMs}ms，放弃`)
        resolve()
      })
      work
        .catch((error: unknown) => console.warn('[overlay] shutdown failed', error))
        .finally(() => {
          cancel()
          resolve()
        })
    })
  }

  /** The id of the current attempt, for command traces. Null if the target has changed since the attempt began. */
  diagnosticAttemptId(): string | null {
    const isCurrent = this.desired && this.attemptGeneration === this.targetGeneration
    return isCurrent ? this.history.currentAttemptId() : null
  }

  diagnosticEvent(kind: string, fields: Record<string, unknown> = {}) {
    this.history.event(kind, fields)
    if (kind !== 'system_resume' || !this.running) return
    // After a sleep, the core has just begun to look for its peers again. Its time limits start anew.
    this.running.statusUnknownAt = null
    this.running.disconnectedAt = null
    this.running.rungStartedAt = this.now()
  }

  diagnosticRuntime = (sample: Record<string, unknown>) => this.history.runtimeSample(sample)
  diagnosticHistory = (roomId?: string) => this.history.snapshot(roomId)

  diagnosticDiscoveryContext() {
    const anchor = this.qualityAnchor
    return {
      required: this.desired?.lease.requirements.ip_broadcast === true,
      anchor: anchor && anchor.roomId === this.state.roomId ? anchor.ip : null,
    }
  }

  diagnosticRelayEndpoints() {
    return parseRelayEndpoints(this.desired?.lease.transport.ladder.flatMap((rung) => rung.peers) ?? [])
  }

  /** Begins a new history. A network that is still stopping writes its last events there, without the room's id. */
  forgetHistory() {
    this.history = new OverlayHistory(this.clock)
  }

  resetDiagnostics() {
    if (this.desired || this.running || this.startingBackend || this.busy) throw new Error('组网连接仍在清理')
    this.forgetHistory()
    this.state = { ...initialOverlayState }
  }
}
