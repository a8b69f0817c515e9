import type { NetQualityReport } from '@vostrala/api/records/net'
import type { OverlayState } from '../../../bridge'

const MAX_PEERS = 32

/** Returns the report on this client's links for the server, or undefined while the room's network isn't up. */
export function qualityReport(
  overlay: OverlayState,
  roomId: number,
  anchorIp: string | null,
): NetQualityReport | undefined {
  const { quality, qualityContext: evidence } = overlay
  const up = overlay.phase === 'online' || overlay.phase === 'degraded'
  if (overlay.roomId !== String(roomId) || !up || !quality) return undefined

  const players = overlay.peers.filter((peer) => !peer.entry)
  const anchor = anchorIp ? overlay.peers.find((peer) => peer.virtualIp === anchorIp) : undefined
  // The context of an earlier network of the same room would describe other links, so it isn't sent.
  const current = evidence?.room_id === overlay.roomId && evidence.epoch === overlay.epoch
  return {
    v: 1,
    anchor: quality.anchor,
    node: quality.node,
    listening: quality.listening,
    path: anchor?.link ?? '',
    peers: players
      .slice(0, MAX_PEERS)
      .map(({ nickname, latencyMs, lossPct, link }) => [nickname, latencyMs, lossPct, link]),
    ...(current && { evidence }),
  }
}
