import { randomUUID } from 'node:crypto'
import type { OverlayQualityRecord, OverlayState } from '../../../bridge'
import type { Clock } from '../../system/clock'
import type { CoreSample } from '../backends/backend'
import { BoundedLog } from './bounded-log'
import { broadcastRelayDelta, sanitizeBroadcastRelay, type BroadcastRelayRecord } from './broadcast-relay'
import {
  address,
  digits,
  finite,
  identifier,
  linkPath,
  peerFields,
  qualityFields,
  type EntryFields,
  type EventEntry,
  type HistoryStep,
  type OverlayHistorySnapshot,
  type RuntimeEntry,
  type SampleEntry,
  type StepResult,
} from './history-records'

const SAMPLE_INTERVAL_MS = 5_000
const MOST_PEERS = 32

/** The latest events and measurements of a room network, for diagnostic reports. */
export class OverlayHistory {
  private readonly sessionId = randomUUID()
  private attemptId: string | null = null
  private roomId: string | null = null
  // Events of requests and sockets are frequent. In their own list, they can't push out events that explain a failure.
  private readonly events = new BoundedLog<EventEntry>(1024)
  private readonly ordinaryEvents = new BoundedLog<EventEntry>(256)
  private readonly samples = new BoundedLog<SampleEntry>(361)
  private readonly runtime = new BoundedLog<RuntimeEntry>(240)
  private lastSample: number | null = null
  private droppedEvents = 0
  private droppedSamples = 0
  private droppedPeers = 0
  private droppedRuntime = 0
  private previousRelay: { at: number; value: BroadcastRelayRecord } | null = null
  private activeStep: { name: HistoryStep; start: number } | null = null

  constructor(private readonly clock: Clock) {}

  currentAttemptId = () => this.attemptId

  private fields(): EntryFields {
    return {
      at: new Date(this.clock.wall()).toISOString(),
      monotonic_ms: this.clock.now(),
      session_id: this.sessionId,
      attempt_id: this.attemptId,
      room_id: this.roomId,
    }
  }

  event(kind: string, fields: Record<string, unknown> = {}) {
    const log = kind === 'http' || kind === 'ws' ? this.ordinaryEvents : this.events
    this.droppedEvents += log.push({ ...this.fields(), kind, ...fields })
  }

  begin(roomId: string) {
    this.endStep('superseded')
    this.roomId = digits(roomId)
    this.attemptId = randomUUID()
    this.lastSample = null
    this.event('attempt_started')
  }

  leave() {
    this.endStep('cancelled')
    this.event('leave_requested')
  }

  step(name: HistoryStep) {
    if (this.activeStep?.name === name) return
    this.endStep('completed')
    this.activeStep = { name, start: this.clock.now() }
    this.event('step_started', { step: name })
  }

  endStep(result: StepResult) {
    if (!this.activeStep) return
    const { name, start } = this.activeStep
    this.activeStep = null
    this.event('step_finished', { step: name, elapsed_ms: this.clock.now() - start, result })
  }

  state(before: OverlayState, after: OverlayState) {
    const watched = ['phase', 'rung', 'errorClass', 'virtualIp'] as const
    if (watched.every((field) => before[field] === after[field])) return
    this.event('state_changed', {
      phase: after.phase,
      rung: after.rung,
      error_class: identifier(after.errorClass),
      virtual_ip: address(after.virtualIp),
      epoch: finite(after.epoch),
      forced_relay: after.forcedRelay,
    })
  }

  sample(sample: CoreSample, state: OverlayState) {
    const now = this.clock.now()
    if (this.lastSample !== null && now - this.lastSample < SAMPLE_INTERVAL_MS) return
    this.lastSample = now
    const context = state.qualityContext
    // The history leaves out `responder`, the other side's answer to the probes. Only the live record contains it.
    const { responder: _responder, ...probeContext } = context?.probe_context ?? {}
    this.droppedPeers += Math.max(0, sample.peers.length - MOST_PEERS)
    this.droppedSamples += this.samples.push({
      ...this.fields(),
      virtual_ip: address(sample.virtualIp),
      broadcast_relay: this.broadcastRelay(sample, now),
      rung: state.rung,
      rx_bytes: finite(sample.rxBytes),
      tx_bytes: finite(sample.txBytes),
      rx_bytes_per_sec: finite(state.rxBytesPerSec),
      tx_bytes_per_sec: finite(state.txBytesPerSec),
      peers: sample.peers.slice(0, MOST_PEERS).map(peerFields),
      quality: qualityFields(state.quality),
      quality_context: context
        ? { ...context, ...(context.probe_context && { probe_context: probeContext }) }
        : null,
    })
  }

  private broadcastRelay(sample: CoreSample, now: number): SampleEntry['broadcast_relay'] {
    const value = sanitizeBroadcastRelay(sample.broadcastRelay)
    const previous = this.previousRelay
    this.previousRelay = value && { at: now, value }
    if (!value) return null
    if (previous?.value.instance_id !== value.instance_id || previous?.value.running !== value.running)
      this.event('broadcast_relay_changed', { ...value })
    return {
      ...value,
      interval_ms: previous && now - previous.at,
      ...broadcastRelayDelta(previous?.value ?? null, value),
    }
  }

  runtimeSample(record: Record<string, unknown>) {
    this.droppedRuntime += this.runtime.push({ ...this.fields(), ...record })
  }

  /** Returns the results of the quality probes and the connection that they measured. Null if this room has none. */
  roomQuality(
    sample: CoreSample,
    state: OverlayState,
    roomId: string,
    epoch: number,
    anchorIp: string,
    nodeTcp: boolean,
  ): OverlayQualityRecord | null {
    if (this.roomId !== roomId || !state.quality) return null
    const { probeContext } = state.quality
    const anchor = sample.peers.find((peer) => !peer.entry && peer.virtualIp === anchorIp)
    const { at, monotonic_ms, session_id, attempt_id } = this.fields()
    return {
      room_id: roomId,
      epoch: finite(epoch),
      at,
      session_id,
      monotonic_ms,
      ...(probeContext && { probe_context: probeContext }),
      attempt_id,
      core_attempt_id: identifier(sample.coreAttemptId),
      local_peer_id: digits(sample.localPeerRef),
      local_virtual_ip: address(sample.virtualIp),
      anchor_ip: address(anchorIp),
      anchor_path: anchor ? linkPath(anchor.link) : null,
      rung: state.rung,
      rung_name: identifier(state.rungName),
      forced_relay: state.forcedRelay,
      node_protocol: nodeTcp ? 'tcp' : 'udp',
      ...qualityFields(state.quality),
    }
  }

  /** Returns all entries, or only those of one room. The result never changes, because entries are never modified. */
  snapshot(roomId?: string): OverlayHistorySnapshot {
    const now = this.clock.now()
    const pick = <Entry extends EntryFields>(log: BoundedLog<Entry>) => {
      log.prune(now)
      return log.list().filter((entry) => roomId === undefined || entry.room_id === roomId)
    }
    const step = roomId === undefined || roomId === this.roomId ? this.activeStep : null
    return {
      schema_version: 1,
      session_id: this.sessionId,
      retention_ms: BoundedLog.RETENTION_MS,
      sample_min_interval_ms: SAMPLE_INTERVAL_MS,
      scope: roomId === undefined ? 'current_application_run' : 'trigger_room_in_current_application_run',
      captured_at: new Date(this.clock.wall()).toISOString(),
      active_step: step && { ...this.fields(), step: step.name, elapsed_ms: now - step.start },
      dropped: {
        events: this.droppedEvents,
        samples: this.droppedSamples,
        peers: this.droppedPeers,
        runtime: this.droppedRuntime,
      },
      events: [...pick(this.events), ...pick(this.ordinaryEvents)].toSorted(
        (a, b) => a.monotonic_ms - b.monotonic_ms,
      ),
      event_limits: { critical: this.events.cap, ordinary: this.ordinaryEvents.cap },
      samples: pick(this.samples),
      runtime: pick(this.runtime),
    }
  }
}
