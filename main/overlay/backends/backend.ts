import type { LadderRung, RoomNetLease } from '@vostrala/api/records/net'
import type { OverlayCommands, OverlayFinding, OverlayPeer } from '../../../bridge'

export interface CoreSample {
  virtualIp: string | null
  /** The address is bound to a local interface; missing counts as ready. */
  virtualIpReady?: boolean
  /** Some peer is reached; when missing, having any peer counts as connected. */
  transportConnected?: boolean
  coreAttemptId?: string
  localPeerRef?: string
  /** The helper's broadcast relay status as it came. */
  broadcastRelay?: unknown
  peers: Omit<OverlayPeer, 'settling'>[]
  /** Running totals. */
  rxBytes: number
  txBytes: number
}

/** A known connection problem with a known remedy. */
export interface ConnectivityFallback {
  reason: string
  args: string[]
}

/** One kind of core, as the overlay controller drives it. */
export interface OverlayBackend {
  /** Equals the `provider` of the leases that it serves. */
  id: string
  /** An error among the findings blocks starting. */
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
  /** Null when there is nothing to read. */
  sample(): Promise<CoreSample | null>
}
