import type { OverlayState, OverlayTarget } from '../../../bridge'
import type { CoreSample } from '../backends/backend'
import type { OverlayMachine } from '../machine'
import type { PeerView, RunningCore } from '../running-core'

const SHORTEST_RATE_SPAN_S = 0.2
const MOST_TRACED_PEERS = 32

const viewOf = (peers: CoreSample['peers']): PeerView =>
  new Map(
    peers
      .filter((peer) => peer.peerRef)
      .map(({ peerRef, nickname, link, entry }) => [peerRef, { name: nickname, link, entry }]),
  )

function tracePeers(overlay: OverlayMachine, core: RunningCore, peers: CoreSample['peers']) {
  const before = core.peerView
  if (!before) return
  const now = viewOf(peers)
  for (const [id, peer] of before) if (!now.has(id)) overlay.trace('peer_lost', { id, ...peer })
  for (const [id, peer] of now) {
    const known = before.get(id)
    if (!known) overlay.trace('peer_seen', { id, ...peer })
    else if (known.link !== peer.link)
      overlay.trace('peer_path', { id, name: peer.name, from: known.link, to: peer.link })
  }
  core.peerView = now
}

/** Traces that the room is online. From now on, `tracePeers` also traces changes among its peers. */
export function traceOnline(overlay: OverlayMachine, core: RunningCore, sample: CoreSample) {
  const view = viewOf(sample.peers)
  overlay.trace('online', {
    peer_id: sample.localPeerRef ?? null,
    virtual_ip: sample.virtualIp,
    rung: core.rung,
    rung_name: core.rungName,
    elapsed_ms: overlay.attemptStartedAt ? overlay.now() - overlay.attemptStartedAt : 0,
    forced_relay: core.forcedRelay,
    latency_first: core.latencyFirst,
    fec_enabled: core.rungFecEnabled,
    peer_count: view.size,
    peers: [...view].slice(0, MOST_TRACED_PEERS).map(([id, peer]) => ({ id, ...peer })),
  })
  core.peerView = view
}

function trafficRates(state: OverlayState, core: RunningCore, sample: CoreSample, now: number) {
  const before = core.lastSample
  if (!before) return { rxBytesPerSec: 0, txBytesPerSec: 0 }
  const seconds = (now - before.at) / 1000
  if (seconds <= SHORTEST_RATE_SPAN_S)
    return { rxBytesPerSec: state.rxBytesPerSec, txBytesPerSec: state.txBytesPerSec }
  const rate = (growth: number) => Math.max(0, Math.round(growth / seconds))
  return { rxBytesPerSec: rate(sample.rxBytes - before.rx), txBytesPerSec: rate(sample.txBytes - before.tx) }
}

/** Publishes the sample's address, peers and traffic, together with the caller's conclusions from them. */
export function applySample(
  overlay: OverlayMachine,
  core: RunningCore,
  sample: CoreSample,
  conclusion: Partial<OverlayState> = {},
) {
  const now = overlay.now()
  const rates = trafficRates(overlay.state, core, sample, now)
  core.lastSample = { at: now, rx: sample.rxBytes, tx: sample.txBytes }
  tracePeers(overlay, core, sample.peers)
  overlay.update({
    virtualIp: sample.virtualIp,
    peers: core.latency.apply(sample.peers, now),
    ...rates,
    ...conclusion,
  })
}

/** Corrects the virtual adapter's metric: games choose the adapter with the lowest one. Runs once for each core. */
export async function settleNicMetric(overlay: OverlayMachine, target: OverlayTarget, core: RunningCore) {
  if (core.nicSettled || target.lease.requirements.nic_priority !== true) return
  core.nicSettled = true
  // A failure is ignored: the room still works, only some games pick the wrong adapter.
  await overlay.host.settleNicMetric().catch(() => {})
}

/** Sends broadcasts into the room's network: many games only find each other that way. Runs once for each core. */
export async function enableBroadcast(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  virtualIp: string | null,
) {
  if (core.broadcastDone || !virtualIp || target.lease.requirements.ip_broadcast !== true) return
  core.broadcastDone = true
  const findings = await overlay.host.enableBroadcast(virtualIp).catch(() => [
    {
      code: 'ip_broadcast_unavailable',
      severity: 'warn' as const,
      message: '没能把广播送进虚拟网卡，少数只靠广播发现的游戏可能搜不到房间',
      fixable: false,
    },
  ])
  // If another core has started meanwhile, it must not show the findings of this one.
  if (overlay.running === core && findings.length > 0) overlay.addFindings(findings)
}
