/** One way to reach the room's network. The client tries the rungs of the ladder one after another. */
export interface LadderRung {
  name: string
  /** The addresses to which the network's core process connects. Empty if the rung needs none. */
  peers: string[]
  timeout_ms?: number
  /** `force` marks a rung that only uses relays. */
  relay?: string
  proto?: 'tcp' | 'udp'
  fec_enabled?: boolean
}

/** The server's lease of a room's virtual network. */
export interface RoomNetLease {
  provider: string
  epoch: number
  /** Settings for the network's core process. The client only reads `network_secret`, to keep it out of reports. */
  config: Record<string, unknown>
  transport: {
    ladder: LadderRung[]
    forced_relay?: boolean
    randomize_port?: boolean
  }
  requirements: { ip_broadcast?: boolean; nic_priority?: boolean; [name: string]: unknown }
  quality?: { peer_port?: number; echo?: string[] }
  /** Read by the page, which renews the lease in time. */
  expires_at: string
}

/** The outcome of one entry into a room's network. */
export interface JoinNetReport {
  kind: 'join'
  provider: string
  outcome: 'online' | 'failed'
  rung: number
  rung_name: string
  elapsed_ms: number
  error_class: string
  diagnostics: unknown[]
}

export interface NetSampleReport {
  kind: 'sample'
  sample: {
    virtual_ip: string
    latency_ms: number | null
    loss_pct: number | null
    link_mode: string
  }
}

/** The client that sends a report. These fields are part of every report. */
export interface NetReporter {
  backend_version: string
  platform: string
}

export interface NetReportReply {
  growth?: { settled?: boolean }
}

export interface NetTraceEvent {
  kind: string
  at: string
  data: Record<string, unknown>
}

/** At most 50 events at a time. */
export interface NetTraceBatch {
  events: NetTraceEvent[]
}

export interface NetQualityReport {
  v: 1
  anchor: unknown
  node: unknown
  listening: boolean
  /** How this client reaches the anchor, the player to whom it measures the connection. Empty without an anchor. */
  path: 'p2p' | 'relay' | ''
  /** Nickname, latency, loss and link of each player. */
  peers: [string, number | null, number | null, string][]
  evidence?: Record<string, unknown>
}

/** The server's rating of one member's connection. */
export interface NetQualityRow {
  user_id: number
  rtt_ms?: number | null
  jitter_ms?: number | null
  loss_pct?: number | null
  /** 1 bad, 2 warning, 3 good; 0 when unknown. */
  grade?: number
  measuring?: boolean
  node_grade?: number
  /** `node` if the row describes the host's connection to the server. */
  target?: string
  cause?: string
  limited_by?: string[]
}

export interface NetQualityRows {
  rows: NetQualityRow[]
}

export interface NetworkTestAllocation {
  id: string
  peer_ip: string
  lease: RoomNetLease
  expires_at: string
}
