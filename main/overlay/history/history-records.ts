import { isIP } from 'node:net'
import type {
  OverlayQuality,
  OverlayQualityContext,
  OverlayQualityRecord,
  QualityStats,
} from '../../../bridge'
import type { CoreSample } from '../backends/backend'
import type { BroadcastRelayChange, BroadcastRelayRecord } from './broadcast-relay'

/** Every entry of the history begins with these. */
export interface EntryFields {
  at: string
  monotonic_ms: number
  session_id: string
  attempt_id: string | null
  room_id: string | null
}

export type EventEntry = EntryFields & { kind: string; [field: string]: unknown }
export type RuntimeEntry = EntryFields & Record<string, unknown>

export interface SampleEntry extends EntryFields {
  virtual_ip: string | null
  broadcast_relay: (BroadcastRelayRecord & BroadcastRelayChange & { interval_ms: number | null }) | null
  rung: number
  rx_bytes: number | null
  tx_bytes: number | null
  rx_bytes_per_sec: number | null
  tx_bytes_per_sec: number | null
  peers: {
    virtual_ip: string | null
    latency_ms: number | null
    loss_pct: number | null
    path: 'p2p' | 'relay' | 'unknown'
    entry: boolean
  }[]
  quality: Pick<OverlayQualityRecord, 'anchor' | 'node' | 'listening'>
  quality_context: OverlayQualityContext | null
}

export type HistoryStep =
  | 'backend_probe'
  | 'host_prepare'
  | 'helper_connect'
  | 'network_discovery_setup'
  | 'firewall_setup'
  | 'host_prepare_other'
  | 'core_start'
  | 'wait_virtual_ip'
  | 'wait_connection'
  | 'core_stop'

export type StepResult =
  | 'completed'
  | 'superseded'
  | 'cancelled'
  | 'stopped'
  | 'blocked'
  | 'failed'
  | 'timeout'
  | 'online'
  | 'compatibility_retry'

/** This record is sent to the platform in diagnostic reports. */
export interface OverlayHistorySnapshot {
  schema_version: 1
  session_id: string
  retention_ms: number
  sample_min_interval_ms: number
  scope: 'current_application_run' | 'trigger_room_in_current_application_run'
  captured_at: string
  active_step: (EntryFields & { step: HistoryStep; elapsed_ms: number }) | null
  dropped: { events: number; samples: number; peers: number; runtime: number }
  events: EventEntry[]
  event_limits: { critical: number; ordinary: number }
  samples: SampleEntry[]
  runtime: RuntimeEntry[]
}

// These values come from the core or the helper, and are uploaded. Values without the expected form are replaced.
export const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null)
export const address = (value: unknown) => (typeof value === 'string' && isIP(value) ? value : null)
export const identifier = (value: unknown) =>
  typeof value === 'string' && /^[a-z0-9_-]{1,64}$/i.test(value) ? value : null
export const digits = (value: unknown) =>
  typeof value === 'string' && /^\d{1,20}$/.test(value) ? value : null

export const linkPath = (link: unknown) => (link === 'p2p' || link === 'relay' ? link : 'unknown')

function statistics(stats?: QualityStats | null) {
  if (!stats) return null
  return {
    rtt_ms: finite(stats.rtt_ms),
    p95_ms: finite(stats.p95_ms),
    jitter_ms: finite(stats.jitter_ms),
    loss_pct: finite(stats.loss_pct),
    up_loss_pct: finite(stats.up_loss_pct),
    sent: finite(stats.sent),
    received: finite(stats.received),
  }
}

export const qualityFields = (quality: OverlayQuality | null) => ({
  anchor: statistics(quality?.anchor),
  node: statistics(quality?.node),
  listening: quality?.listening ?? false,
})

export const peerFields = (peer: CoreSample['peers'][number]): SampleEntry['peers'][number] => ({
  virtual_ip: address(peer.virtualIp),
  latency_ms: finite(peer.latencyMs),
  loss_pct: finite(peer.lossPct),
  path: linkPath(peer.link),
  entry: peer.entry,
})
