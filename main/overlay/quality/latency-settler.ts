import type { OverlayPeer } from '../../../bridge'
import type { CoreSample } from '../backends/backend'

const WINDOW = 3
const SETTLE_AT_ONCE_BELOW = 250
const SETTLE_STABLE_AFTER_MS = 20_000
const SETTLE_ANY_AFTER_MS = 60_000
const MISSES_THAT_RESTART = 5

interface Track {
  samples: number[]
  since: number
  settled: boolean
  /** The number of samples in a row that had no latency. */
  misses: number
}

function median(samples: number[]): number | null {
  if (samples.length === 0) return null
  const sorted = samples.toSorted((a, b) => a - b)
  const upper = sorted[Math.floor(sorted.length / 2)] as number
  if (sorted.length % 2 === 1) return upper
  return Math.round((upper + (sorted[sorted.length / 2 - 1] as number)) / 2)
}

function isStable(samples: number[]): boolean {
  const least = Math.min(...samples)
  return samples.length === WINDOW && Math.max(...samples) - least <= Math.max(5, least * 0.2)
}

function settles(track: Track, latency: number | null, now: number): boolean {
  const waited = now - track.since
  if (latency === null) return waited >= SETTLE_STABLE_AFTER_MS
  if (!isStable(track.samples)) return waited >= SETTLE_ANY_AFTER_MS
  return latency <= SETTLE_AT_ONCE_BELOW || waited >= SETTLE_STABLE_AFTER_MS
}

/**
 * The first latencies of a new path vary a lot, while the core looks for a better path. Users would take them for a bad
 * connection. So a peer has no latency until its measurements are stable.
 */
export class PeerLatencySettler {
  private tracks = new Map<string, Track>()

  apply(peers: CoreSample['peers'], now: number): OverlayPeer[] {
    const seen = new Map<string, Track>()
    const settled = peers.map((peer) => {
      const key = peer.peerRef || peer.virtualIp || peer.nickname
      const track = this.tracks.get(key) ?? { samples: [], since: now, settled: false, misses: 0 }
      seen.set(key, track)
      if (peer.latencyMs !== null) {
        track.misses = 0
        track.samples = [...track.samples, peer.latencyMs].slice(-WINDOW)
      } else {
        track.misses += 1
        if (track.misses >= MISSES_THAT_RESTART && track.samples.length > 0)
          Object.assign(track, { samples: [], since: now, settled: false })
      }
      const latency = median(track.samples)
      track.settled ||= settles(track, latency, now)
      return { ...peer, latencyMs: track.settled ? latency : null, settling: !track.settled }
    })
    this.tracks = seen
    return settled
  }
}
