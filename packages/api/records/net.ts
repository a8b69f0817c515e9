/** One way to reach the room's network, tried in the ladder's order. */
export interface LadderRung {
  name: string
  /** Connector addresses; an empty list means that the rung needs none. */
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
  /** For the core only; nobody on the way looks into it. */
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
