import type { RoomNetLease } from '@vostrala/api/records/net'
import type { OverlayFinding, OverlayQuality, PeerTestReport } from '../../bridge'

/** What the overlay controller needs of the machine; the helper manager provides it. */
export interface OverlayHost {
  /** `isAskedFor`: whether the user wants another room or presses retry, and not only changes how the room connects. */
  cancelPreparation?(isAskedFor?: boolean): void
  satisfy(
    requirements: RoomNetLease['requirements'],
    onProgress: (text: string) => void,
  ): Promise<OverlayFinding[]>
  /** Whether the system still waits for the user's approval of the helper. */
  approvalPending?(): Promise<boolean>
  cleanup(): Promise<void>
  diagnose(requirements: Record<string, unknown>): Promise<OverlayFinding[]>
  initialize(): Promise<void>
  qualityConfigure?(params: {
    anchor_ip: string
    peer_port: number
    nodes: string[]
    node_tcp: boolean
  }): Promise<OverlayQuality | null>
  qualityProbeTcp?(nodes: string[]): Promise<{ sent: number; loss_pct: number; rtt_ms: number } | null>
  settleNicMetric(): Promise<void>
  enableBroadcast(virtualIp: string): Promise<OverlayFinding[]>
  testPeer?(peerIp: string): Promise<PeerTestReport>
  /** Why the core has no Windows job object, without which it may keep running after a crash. Empty if it has one. */
  coreJobError(): string
}
