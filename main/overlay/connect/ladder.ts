import type { LadderRung } from '@vostrala/api/records/net'
import type { OverlayTarget, TransportProto } from '../../../bridge'
import { traitsOf } from '../target'

/** The name of the TCP relay rung when a room has switched to it because its UDP path lost too many packets. */
export const QOS_RUNG_NAME = 'enhanced-tcp-qos'

const DEFAULT_RUNG_TIMEOUT_MS = 25_000

export const rungTimeout = (rung: LadderRung | undefined) => rung?.timeout_ms ?? DEFAULT_RUNG_TIMEOUT_MS

function peerProtocol(url: string): 'udp' | 'tcp' {
  const scheme = /^(.*?):\/\//.exec(url)?.[1]?.toLowerCase()
  return scheme === 'udp' || scheme === 'quic' ? 'udp' : 'tcp'
}

/** Merges all relay-only rungs into one that offers both protocols. It takes the place of the first of them. */
function mergeLadderBothProtocols(ladder: LadderRung[], forcedRelay: boolean): LadderRung[] {
  const relays = ladder.filter((rung) => rung.relay === 'force')
  const limits = relays.flatMap((rung) => rung.timeout_ms ?? [])
  const merged: LadderRung = {
    name: forcedRelay ? 'enhanced-relay@tcp+udp' : 'relay@tcp+udp',
    relay: 'force',
    peers: [...new Set(relays.flatMap((rung) => rung.peers))],
    ...(limits.length > 0 && { timeout_ms: Math.max(...limits) }),
  }
  return ladder.flatMap((rung) => {
    if (rung.relay !== 'force') return { ...rung, name: `${rung.name}@tcp+udp` }
    return rung === relays[0] ? merged : []
  })
}

export function filterLadderByProto(
  ladder: LadderRung[],
  proto: TransportProto,
  forcedRelay: boolean,
): LadderRung[] {
  if (proto === 'auto') return ladder
  if (proto === 'both') return mergeLadderBothProtocols(ladder, forcedRelay)
  return ladder.flatMap((rung) => {
    const name = `${rung.name}@${proto}`
    if (rung.peers.length === 0) return { ...rung, name }
    const peers = rung.peers.filter((url) => peerProtocol(url) === proto)
    return peers.length > 0 ? { ...rung, name, peers, proto } : []
  })
}

/** Returns the rungs in the order in which they are tried. Rung numbers in the overlay are indexes into this list. */
export function effectiveLadder(target: OverlayTarget): LadderRung[] {
  const { transportProto, forcedRelay } = traitsOf(target)
  return filterLadderByProto(target.lease.transport.ladder, transportProto, forcedRelay)
}

/** The first rung that only uses TCP relays, or -1. */
export const findEnhancedTcpRungIndex = (target: OverlayTarget) =>
  effectiveLadder(target).findIndex(
    (rung) => rung.proto === 'tcp' && rung.relay === 'force' && rung.peers.length > 0,
  )
