import type { LadderRung } from '@vostrala/api/records/net'
import type { OverlayPeer, OverlayState, OverlayTarget } from '../../bridge'
import type { OverlayBackend } from './backends/backend'
import { PeerLatencySettler } from './quality/latency-settler'
import { stableJson, traitsOf, type TargetTraits } from './target'

export type PeerView = Map<string, Pick<OverlayPeer, 'link' | 'entry'> & { name: string }>

/** The rung that the core uses now. A rung is one way to connect. Its relays can change without a restart. */
export interface RungInUse {
  /** The rung's index in `effectiveLadder`. */
  rung: number
  rungName: string
  rungProto: string
  rungRelay: string
  rungFecEnabled: boolean
  rungPeers: string[]
}

/** A core that was started and isn't stopped yet. Its traits are those of the target for which it was started. */
export interface RunningCore extends TargetTraits, RungInUse {
  backend: OverlayBackend
  configKey: string
  /** Start of the rung's time limit. */
  rungStartedAt: number
  statusUnknownAt: number | null
  /** Since when the transport is lost while the room still counts as online. */
  disconnectedAt: number | null
  /** True once the virtual address was bound to a local interface. */
  localReady: boolean
  online: boolean
  onlineAt: number | null
  /** The traffic rates are calculated from this. */
  lastSample: { at: number; rx: number; tx: number } | null
  latency: PeerLatencySettler
  nicSettled: boolean
  broadcastDone: boolean
  /** The peers as last traced; null before the first time online. */
  peerView: PeerView | null
  qosBadWindows: number
  qosLastWindowAt: number
  qosProbeNotBefore: number
  qosHotSwapFailures: number
}

export const rungInUse = (rung: LadderRung, index: number, name: string): RungInUse => ({
  rung: index,
  rungName: name,
  rungProto: rung.proto ?? '',
  rungRelay: rung.relay ?? '',
  rungFecEnabled: rung.fec_enabled === true,
  rungPeers: [...rung.peers],
})

export const newRunningCore = (
  backend: OverlayBackend,
  target: OverlayTarget,
  rung: RungInUse,
  now: number,
): RunningCore => ({
  ...traitsOf(target),
  ...rung,
  backend,
  configKey: stableJson(target.lease.config),
  rungStartedAt: now,
  statusUnknownAt: null,
  disconnectedAt: null,
  localReady: false,
  online: false,
  onlineAt: null,
  lastSample: null,
  latency: new PeerLatencySettler(),
  nicSettled: false,
  broadcastDone: false,
  peerView: null,
  qosBadWindows: 0,
  qosLastWindowAt: 0,
  qosProbeNotBefore: 0,
  qosHotSwapFailures: 0,
})

/** Resets the part of the state that only a running core can know. */
export const nothingMeasured = {
  virtualIp: null,
  peers: [],
  rxBytesPerSec: 0,
  txBytesPerSec: 0,
  quality: null,
} satisfies Partial<OverlayState>

export const coreGone = { ...nothingMeasured, commands: null } satisfies Partial<OverlayState>
