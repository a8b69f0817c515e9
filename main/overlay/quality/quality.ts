import type {
  OverlayQuality,
  OverlayQualityContext,
  OverlayQualityRecord,
  OverlayTarget,
} from '../../../bridge'
import type { CoreSample } from '../backends/backend'
import type { OverlayMachine } from '../machine'
import type { RunningCore } from '../running-core'
import { maybeQosFallback } from './qos-fallback'

function contextOf(record: OverlayQualityRecord | null): OverlayQualityContext | null {
  if (!record) return null
  const { anchor: _anchor, node: _node, listening: _listening, ...context } = record
  return context
}

/** Publishes how good the connection is, and lets the room move to a better rung. */
export async function measureQuality(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  sample: CoreSample,
) {
  const { history, host, state } = overlay
  const probes = target.lease.quality
  if (!probes || !host.qualityConfigure || !state.virtualIp) {
    if (state.quality) overlay.update({ quality: null })
    history.sample(sample, overlay.state)
    return
  }

  const anchor = overlay.qualityAnchor
  const anchorIp = anchor?.roomId === target.roomId ? anchor.ip : ''
  const nodeTcp = core.rungProto === 'tcp'
  const isCurrent = overlay.watchGeneration()
  let quality: OverlayQuality | null = null
  let record: OverlayQualityRecord | null = null
  try {
    quality = await host.qualityConfigure({
      anchor_ip: anchorIp,
      peer_port: probes.peer_port ?? 0,
      nodes: probes.echo ?? [],
      node_tcp: nodeTcp,
    })
    if (!isCurrent()) return
    record = history.roomQuality(
      sample,
      { ...overlay.state, quality },
      target.roomId,
      core.epoch,
      anchorIp,
      nodeTcp,
    )
    overlay.update({ quality, qualityContext: contextOf(record) })
  } catch {
    // After a failure, the state keeps the last measurement until the next one succeeds.
    if (!isCurrent()) return
  }
  history.sample(sample, overlay.state)
  if (!quality) return
  if (record && overlay.listenerCount('diagnostic-quality') > 0) overlay.qualityMeasured(record)
  const anchorRelayed = sample.peers.some(
    (peer) => !peer.entry && anchorIp !== '' && peer.virtualIp === anchorIp && peer.link === 'relay',
  )
  await maybeQosFallback(overlay, target, core, quality, anchorRelayed)
}
