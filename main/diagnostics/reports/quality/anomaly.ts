import type { OverlayQualityRecord } from '../../../../bridge'

const MIN_SENT = 20
const HEAVY_LOSS_PCT = 10
const HEAVY_DELAY_MS = 350

/** Whether so many probes to one side were lost or late that a game suffers from it. */
export function isQualityAnomalous(side: OverlayQualityRecord['anchor']): boolean {
  const { sent = null, received = null, loss_pct: loss, p95_ms: p95 } = side ?? {}
  if (sent === null || received === null || sent < MIN_SENT || received < 0 || received > sent) return false
  return (loss ?? 0) >= HEAVY_LOSS_PCT || (received >= MIN_SENT && (p95 ?? 0) >= HEAVY_DELAY_MS)
}
