import type { RoomNetLease } from '@vostrala/api/records/net'

export type TransportProto = 'auto' | 'udp' | 'tcp' | 'both'

/** The room network that the page asks for. */
export interface OverlayTarget {
  /** The room's decimal id; a network test uses `network-test:<test id>`. */
  roomId: string
  lease: RoomNetLease
  latencyFirst?: boolean
  transportProto?: TransportProto
  customArgs?: string
  isHost?: boolean
}

/**
 * The state of the room network. A rung is one of the ways to connect that the server lists, the best one first. off:
 * no room is wanted. preparing: the machine and the backend are being made ready. connecting: a core runs but isn't
 * connected yet. online: connected on the first rung. degraded: connected on a later rung. failed: tried again after a
 * pause, unless the user must remove an obstacle first. unknown: the core's status has been unreadable for 30 s.
 */
export type OverlayPhase = 'off' | 'preparing' | 'connecting' | 'online' | 'degraded' | 'failed' | 'unknown'

export type CoreFailureClass =
  | 'port_conflict'
  | 'source_bind_addr_unavailable'
  | 'core_spawn_blocked'
  | 'core_unexpected_exit'
  | 'driver_initialization_failed'
  | 'core_panic'
  | 'ipv4_addr_conflict'
  | 'needs_elevation'
  | 'listener_allocation_failed'
  | 'bad_credential'
  | 'connector_prepare_timeout'
  | 'dns_failure'
  | 'connector_prepare_failed'
  | 'unreachable'
  | 'helper_unavailable'
  | 'backend_missing'
  | 'unknown'

/** Why the last attempt failed, or empty. It can also be the code of a finding that the helper has reported. */
export type OverlayErrorClass =
  | ''
  | CoreFailureClass
  | 'unsupported_provider'
  | 'no_ladder'
  | 'needs_system_approval'
  | 'host_prepare_failed'
  | 'timeout'
  | 'status_unavailable'
  | 'status_recovering'
  | 'status_recovery_exhausted'
  | 'internal'
  | (string & {})

export interface OverlayPeer {
  /** The core's peer id, empty when it gives none. */
  peerRef: string
  virtualIp?: string
  nickname: string
  /** In milliseconds. Null until the first measurements of a new path are stable. */
  latencyMs: number | null
  lossPct: number | null
  link: 'p2p' | 'relay'
  natType: string | null
  /** A public entry or relay node rather than a player. */
  entry: boolean
  settling?: boolean
}

export interface OverlayFinding {
  code: string
  severity: 'error' | 'warn' | 'info'
  message: string
  fixable: boolean
}

export interface QualityStats {
  rtt_ms: number
  p95_ms: number
  jitter_ms: number
  loss_pct: number
  up_loss_pct: number
  sent: number
  received: number
}

export interface OverlayQuality {
  anchor: QualityStats | null
  node: QualityStats | null
  listening: boolean
  listenError?: string
  probeContext?: Record<string, unknown>
}

type QualityNumbers = { [K in keyof QualityStats]: number | null }

export interface OverlayQualityRecord {
  room_id: string
  epoch: number | null
  at: string
  session_id: string
  monotonic_ms: number
  probe_context?: Record<string, unknown>
  attempt_id: string | null
  core_attempt_id: string | null
  local_peer_id: string | null
  local_virtual_ip: string | null
  anchor_ip: string | null
  anchor_path: 'p2p' | 'relay' | 'unknown' | null
  rung: number
  rung_name: string | null
  forced_relay: boolean
  node_protocol: 'tcp' | 'udp'
  anchor: QualityNumbers | null
  node: QualityNumbers | null
  listening: boolean
}

export type OverlayQualityContext = Omit<OverlayQualityRecord, 'anchor' | 'node' | 'listening'>

/** Command lines of the running core, for copying. */
export interface OverlayCommands {
  core: string
  peers: string
  nettest: string
}

export interface OverlayState {
  phase: OverlayPhase
  roomId: string | null
  provider: string | null
  epoch: number | null
  rung: number
  rungName: string
  forcedRelay: boolean
  virtualIp: string | null
  peers: OverlayPeer[]
  rxBytesPerSec: number
  txBytesPerSec: number
  /** A text for the user: what has failed or, in the phase `preparing`, what the client is doing. */
  error: string | null
  errorClass: OverlayErrorClass
  diagnostics: OverlayFinding[]
  commands: OverlayCommands | null
  quality: OverlayQuality | null
  qualityContext?: OverlayQualityContext | null
}

export const initialOverlayState: OverlayState = {
  phase: 'off',
  roomId: null,
  provider: null,
  epoch: null,
  rung: 0,
  rungName: '',
  forcedRelay: false,
  virtualIp: null,
  peers: [],
  rxBytesPerSec: 0,
  txBytesPerSec: 0,
  error: null,
  errorClass: '',
  diagnostics: [],
  commands: null,
  quality: null,
}

/** Sent each time an attempt to connect has succeeded or failed. */
export interface OverlayJoinReport {
  roomId: string
  provider: string
  outcome: 'online' | 'failed'
  rung: number
  rungName: string
  elapsedMs: number
  errorClass: OverlayErrorClass
  diagnostics: OverlayFinding[]
  /** The last lines of the core's log. Missing after a success, or if there is no log. */
  coreTail?: string[]
}

export interface OverlayTrace {
  roomId: string
  kind: `net.${string}` | `game.${string}`
  at: string
  data: Record<string, unknown>
}

export interface OverlayInfo {
  helperConnected: boolean
  helperVersion: string | null
  coreInstalled: boolean
  coreVersion: string | null
}

/** The helper's report of a network test towards one peer. */
export interface PeerTestReport {
  /** The whole report, preformatted. */
  text: string
  passed?: number
  warnings?: number
  failed?: number
}
