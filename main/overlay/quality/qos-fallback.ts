import type { OverlayQuality, OverlayTarget, QualityStats } from '../../../bridge'
import { emitReport } from '../connect/join-report'
import { effectiveLadder, findEnhancedTcpRungIndex, QOS_RUNG_NAME } from '../connect/ladder'
import { startRung } from '../connect/rung-start'
import type { OverlayMachine } from '../machine'
import type { RunningCore } from '../running-core'
import { keepsQosLock } from '../target'
import { connectorChange } from './relay-hot-swap'

const FEWEST_PROBES = 5
const WINDOW_MS = 10_000
const BAD_LOSS_PCT = 5
const BAD_P95_MS = 180
const BAD_WINDOWS = 3
const PROBE_PAUSE_MS = 30_000
const LOCK_MS = 300_000
const SWAPS_BEFORE_RESTART = 2

type TcpProbe = { sent: number; loss_pct: number; rtt_ms: number }

interface TcpTarget {
  tcpIndex: number
  peers: string[]
  rungName: string
}

/** Returns the TCP rung to which the room could move if UDP loses too much. Null if there is none. */
function findQosTcpPeers(target: OverlayTarget, core: RunningCore): TcpTarget | null {
  const ladder = effectiveLadder(target)
  const relay = findEnhancedTcpRungIndex(target)
  if (relay >= 0) return { tcpIndex: relay, peers: ladder[relay]?.peers ?? [], rungName: QOS_RUNG_NAME }
  if (core.forcedRelay) return null
  const tcpOf = (peers: string[]) => peers.filter((url) => url.startsWith('tcp://'))
  const tcpIndex = ladder.findIndex((rung) => tcpOf(rung.peers).length > 0)
  const rung = ladder[tcpIndex]
  return rung ? { tcpIndex, peers: tcpOf(rung.peers), rungName: rung.name || QOS_RUNG_NAME } : null
}

const isBad = (stats: QualityStats) => stats.loss_pct >= BAD_LOSS_PCT || stats.p95_ms >= BAD_P95_MS

/** Counts a measurement. Returns true after several bad ones in a row, when it is time to test TCP. */
function endsBadRun(
  core: RunningCore,
  node: QualityStats,
  anchor: QualityStats | null,
  now: number,
): boolean {
  if (now < core.qosProbeNotBefore || now - core.qosLastWindowAt < WINDOW_MS) return false
  core.qosLastWindowAt = now
  // `node` is measured outside the room. With error correction, the room may still be fine, which `anchor` shows.
  const isMasked = core.rungFecEnabled && anchor !== null && !isBad(anchor)
  if (!isBad(node) || isMasked) {
    core.qosBadWindows = 0
    core.qosHotSwapFailures = 0
    return false
  }
  core.qosBadWindows += 1
  if (core.qosBadWindows < BAD_WINDOWS) return false
  core.qosBadWindows = 0
  core.qosProbeNotBefore = now + PROBE_PAUSE_MS
  return true
}

const isBetter = (tcp: TcpProbe, node: QualityStats) =>
  tcp.sent >= 3 &&
  tcp.loss_pct < 1 &&
  (tcp.rtt_ms < node.rtt_ms + 30 || (node.loss_pct >= 20 && tcp.rtt_ms < 250))

/** Moves a room from UDP to TCP if UDP loses too much. If possible, the room stays connected meanwhile. */
export async function maybeQosFallback(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  quality: OverlayQuality,
  anchorRelayed: boolean,
) {
  const isUdp = core.rungProto === 'udp' || core.rungPeers.some((url) => url.startsWith('udp://'))
  const dependsOnRelay = core.forcedRelay || anchorRelayed || target.isHost === true
  if (!core.online || !isUdp || core.transportProto !== 'auto' || !dependsOnRelay) return

  const { node } = quality
  const echo = target.lease.quality?.echo ?? []
  const tcpTarget = findQosTcpPeers(target, core)
  if (!node || node.sent < FEWEST_PROBES || echo.length === 0) return
  if (!overlay.host.qualityProbeTcp || !tcpTarget) return
  const anchor = quality.anchor && quality.anchor.sent >= FEWEST_PROBES ? quality.anchor : null
  if (!endsBadRun(core, node, anchor, overlay.now())) return

  const isCurrent = overlay.watchGeneration()
  let tcp: TcpProbe | null
  try {
    tcp = await overlay.host.qualityProbeTcp(echo)
  } catch {
    return
  }
  if (!isCurrent()) return
  const measured = {
    fec_enabled: core.rungFecEnabled,
    udp_loss: node.loss_pct,
    udp_rtt: node.rtt_ms,
    udp_p95: node.p95_ms,
    ...(anchor && { anchor_loss: anchor.loss_pct, anchor_p95: anchor.p95_ms, anchor_rtt: anchor.rtt_ms }),
    tcp_loss: tcp?.loss_pct ?? null,
    tcp_rtt: tcp?.rtt_ms ?? null,
  }
  if (!tcp || !isBetter(tcp, node)) {
    overlay.trace('qos_probe_rejected', { ...measured, tcp_sent: tcp?.sent ?? 0 })
    return
  }

  const move = { from_rung: core.rung, to_rung: tcpTarget.tcpIndex, ...measured }
  const swapped = await hotSwapToTcp(overlay, target, core, tcpTarget, move)
  if (!swapped && isCurrent()) await restartOnTcp(overlay, target, core, tcpTarget, move)
}

const lockRoom = (overlay: OverlayMachine, roomId: string) => {
  overlay.qosFallbackLock = { roomId, until: overlay.now() + LOCK_MS }
}

async function hotSwapToTcp(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  { tcpIndex, peers, rungName }: TcpTarget,
  move: Record<string, unknown>,
): Promise<boolean> {
  if (!core.backend.updateConnectors) return false
  const startedAt = overlay.now()
  const { add, remove } = connectorChange(core.rungPeers, peers)
  try {
    if (!(await core.backend.updateConnectors(add, remove))) return false
  } catch (error) {
    console.warn('[overlay] QoS 热切 TCP 失败', error)
    return false
  }
  core.qosHotSwapFailures = 0
  // `core` is updated even if the target has changed meanwhile: the next step must know how the core really runs.
  Object.assign(core, {
    rung: tcpIndex,
    rungName,
    rungProto: 'tcp',
    rungRelay: effectiveLadder(target)[tcpIndex]?.relay ?? '',
    rungFecEnabled: false,
    rungPeers: peers,
  })
  // The move is reported even if a new lease or a declined repair has overtaken this step: no later step reports it.
  if (overlay.desired?.roomId !== core.roomId) return true

  if (core.forcedRelay && keepsQosLock(overlay.desired, core.roomId)) lockRoom(overlay, core.roomId)
  overlay.note('qos_fallback', { ...move, mode: 'hotswap' })
  overlay.update({ phase: 'degraded', rung: tcpIndex, rungName })
  emitReport(overlay, target, core, 'online', { elapsedMs: overlay.now() - startedAt })
  return true
}

/** Restarts the core on TCP. This interrupts the room, so it is only done if all traffic uses the bad relay anyway. */
async function restartOnTcp(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  { tcpIndex }: TcpTarget,
  move: Record<string, unknown>,
) {
  const skip = (reason: string, more = {}) =>
    overlay.trace('qos_fallback_skipped', { ...move, reason, ...more })
  if (!core.forcedRelay) return skip('non_forced_relay_no_cold_restart')
  if (target.isHost) return skip('host_no_cold_restart')
  if (core.backend.updateConnectors) {
    core.qosHotSwapFailures += 1
    const failures = core.qosHotSwapFailures
    if (failures < SWAPS_BEFORE_RESTART) return skip('hotswap_retry_pending', { failures })
  }
  lockRoom(overlay, core.roomId)
  overlay.note('qos_fallback', { ...move, mode: 'restart' })
  const isCurrent = overlay.watchGeneration()
  await overlay.teardown()
  if (isCurrent()) await startRung(overlay, target, tcpIndex, { name: QOS_RUNG_NAME })
}
