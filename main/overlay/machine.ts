import { EventEmitter } from 'node:events'
import {
  initialOverlayState,
  type OverlayFinding,
  type OverlayJoinReport,
  type OverlayQualityRecord,
  type OverlayState,
  type OverlayTarget,
  type OverlayTrace,
} from '../../bridge'
import type { OverlayHost } from '../helper'
import type { Clock } from '../system/clock'
import type { OverlayBackend } from './backends/backend'
import { OverlayHistory } from './history/history'
import { coreGone, type RunningCore } from './running-core'

interface OverlayEvents {
  state: [OverlayState]
  report: [OverlayJoinReport]
  trace: [OverlayTrace]
  'diagnostic-quality': [OverlayQualityRecord]
}

const FIRST_RETRY_MS = 5_000
const LONGEST_RETRY_MS = 60_000

/** The pause after the nth failure in a row: 5 s three times, then doubled up to a minute. */
export const backoffDelay = (failures: number) =>
  Math.min(FIRST_RETRY_MS * 2 ** Math.max(failures - 3, 0), LONGEST_RETRY_MS)

/**
 * The state of one room network, and the actions that all its parts use. The reconcile step and its helpers work on
 * this. `OverlayController` adds what the rest of the client may call.
 */
export class OverlayMachine extends EventEmitter<OverlayEvents> {
  readonly backends: ReadonlyMap<string, OverlayBackend>
  history: OverlayHistory

  desired: OverlayTarget | null = null
  running: RunningCore | null = null
  /** A backend whose start or stop is running or has failed. `teardown` must stop it, if necessary again. */
  startingBackend: OverlayBackend | null = null
  state: OverlayState = { ...initialOverlayState }

  /** The id of the helper repair that is running. No step runs during a repair. */
  maintenance: string | null = null
  /** Rises whenever running work may no longer be wanted. After each wait, that work checks `watchGeneration`. */
  targetGeneration = 0
  attemptGeneration = -1
  attemptStartedAt = 0

  /** No start before this time. */
  notBefore = 0
  retryFailures = 0
  /** Set by a forced retry. The next step then restarts the core. */
  restartRequested = false
  /** Starting waits until the core's files are back. */
  blockedByMissingBackend = false
  /** Starting waits until the user has allowed the helper in the system settings. */
  blockedBySystemApproval = false

  statusRecoveryActive = false
  statusRecoveryAttempts = 0
  statusRecoveryExhausted = false
  statusHealthySince: number | null = null

  // Each remedy is tried once for a target; a second time would only hide that it doesn't help.
  connectivityFallbackAttempted = false
  connectivityFallbackArgs: string[] = []
  connectivityFallbackProven = false
  portConflictCleanupAttempted = false

  /** The peer that the page chose for quality probes. */
  qualityAnchor: { roomId: string; ip: string } | null = null
  /** Keeps the room on its TCP relay for a while, after UDP has lost too many packets. */
  qosFallbackLock: { roomId: string; until: number } | null = null

  /** Stops the timer that runs the steps. Null while there is none. */
  protected timer: (() => void) | null = null

  constructor(
    backends: OverlayBackend[],
    readonly host: OverlayHost,
    readonly clock: Clock,
  ) {
    super()
    this.backends = new Map(backends.map((backend) => [backend.id, backend]))
    this.history = new OverlayHistory(clock)
  }

  /** Returns the clock's time in whole milliseconds, because many of these times end up in reports. */
  now(): number {
    return Math.round(this.clock.now())
  }

  /** Called before a wait. After the wait, the returned function tells whether the same work is still wanted. */
  watchGeneration(): () => boolean {
    const generation = this.targetGeneration
    return () => generation === this.targetGeneration
  }

  update(patch: Partial<OverlayState>) {
    const next = { ...this.state, ...patch }
    this.history.state(this.state, next)
    this.state = next
    this.emit('state', next)
  }

  /** Publishes findings. They replace earlier ones with the same codes. */
  addFindings(findings: OverlayFinding[]) {
    const codes = new Set(findings.map((finding) => finding.code))
    const others = this.state.diagnostics.filter((finding) => !codes.has(finding.code))
    this.update({ diagnostics: [...others, ...findings] })
  }

  resetState() {
    this.state = { ...initialOverlayState }
    this.emit('state', this.state)
  }

  trace(
    name: string,
    data: Record<string, unknown> = {},
    roomId = this.desired?.roomId ?? this.state.roomId,
  ) {
    if (!roomId) return
    const at = new Date(this.clock.wall()).toISOString()
    try {
      this.emit('trace', { roomId, kind: `net.${name}`, at, data })
    } catch (error) {
      console.warn('[overlay] 复盘事件转交失败', error)
    }
  }

  qualityMeasured(record: OverlayQualityRecord) {
    try {
      this.emit('diagnostic-quality', record)
    } catch (error) {
      // If a listener can't store the record, the network must go on all the same.
      console.warn('[overlay] diagnostic-quality listener failed', error)
    }
  }

  /** Writes an event to the history, and sends it to the listeners of `trace`. */
  note(name: string, data: Record<string, unknown>) {
    this.history.event(name, data)
    this.trace(name, data)
  }

  /** Shows a wanted room as connecting once its core is gone. It must not look online during a long stop or repair. */
  protected admitCoreGone() {
    const { phase } = this.state
    if (this.desired && !this.running && (phase === 'online' || phase === 'degraded'))
      this.update({ ...coreGone, phase: 'connecting' })
  }

  /** Stops the core, or what is left of a failed start or stop. Throws if the stop can't be confirmed. */
  async teardown() {
    const backend = this.running?.backend ?? this.startingBackend
    if (!backend) return
    this.running = null
    this.startingBackend = backend
    this.admitCoreGone()
    this.history.endStep('stopped')
    this.history.step('core_stop')
    try {
      await backend.stop()
    } catch (error) {
      this.history.endStep('failed')
      throw error
    }
    this.startingBackend = null
    this.history.endStep('completed')
  }

  backoff() {
    this.retryFailures += 1
    this.notBefore = this.now() + backoffDelay(this.retryFailures)
  }

  /** Removes everything that keeps the next step from starting a core. */
  liftPauses() {
    this.notBefore = 0
    this.retryFailures = 0
    this.blockedByMissingBackend = false
    this.blockedBySystemApproval = false
  }

  stopTimer() {
    this.timer?.()
    this.timer = null
  }
}
