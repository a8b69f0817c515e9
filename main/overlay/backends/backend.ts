import type { LadderRung, RoomNetLease } from '@vostrala/api/records/net'
import type { OverlayCommands, OverlayFinding, OverlayPeer } from '../../../bridge'

export interface CoreSample {
  virtualIp: string | null
  /** Whether the address is bound to a local interface. If missing, it counts as bound. */
  virtualIpReady?: boolean
  /** Whether any peer is reached. If missing, the core counts as connected as soon as it lists a peer. */
  transportConnected?: boolean
  coreAttemptId?: string
  localPeerRef?: string
  /** The status of the helper's broadcast relay, not checked yet. */
  broadcastRelay?: unknown
  peers: Omit<OverlayPeer, 'settling'>[]
  /** The total number of bytes up to now. */
  rxBytes: number
  txBytes: number
}

/** Arguments for the core that avoid a known connection problem. */
export interface ConnectivityFallback {
  reason: string
  args: string[]
}

/** One kind of core that the overlay controller can use. */
export interface OverlayBackend {
  /** Equals the `provider` of the leases that it serves. */
  id: string
  /** Checks whether the core can be started. An error among the findings prevents the start. */
  probe(): OverlayFinding[] | Promise<OverlayFinding[]>
  /** Resolves when the start is confirmed. */
  start(
    config: RoomNetLease['config'],
    rung: LadderRung,
    randomizePort: boolean,
    latencyFirst: boolean,
    extraArgs: string[],
  ): Promise<void>
  /** Throws when the stop can't be confirmed. */
  stop(): Promise<void>
  /** Swaps connectors of the running core; false when it can't. */
  updateConnectors?(add: string[], remove: string[]): Promise<boolean>
  /** Null while the status is unreadable. */
  alive(): boolean | null
  tail(): string[]
  connectivityFallback?(): ConnectivityFallback | null
  commands?(): OverlayCommands | null
  /** Reads the core's address, peers and traffic. Null if no core is running, or if they can't be read. */
  sample(): Promise<CoreSample | null>
}
