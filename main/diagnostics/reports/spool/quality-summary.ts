/*
 * Condenses a history's probe samples into a few figures for each side, `anchor` and `node`.
 * `qualitySummary` picks out the samples, `summarizeSide` takes one side's stats from each, and
 * `readSnapshot` decides whether they can be used. Rejected snapshots are counted but don't affect
 * the maxima or `latest`.
 */
import { isRecord, isText } from '../../../ipc/read'
import type { Fields } from '../../shapes'

const MIN_SENT = 20

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
const textOrNull = (value: unknown) => (isText(value) ? value : null)
const highest = (values: (number | null)[]): number | null => {
  // Without this check, `Math.max` of an empty list would give -Infinity.
  const known = values.filter(isNumber)
  return known.length > 0 ? Math.max(...known) : null
}

/** Reads one probe snapshot of a sample. Null: its numbers are impossible, or there are too few probes. */
function readSnapshot(sample: Fields, stats: Fields) {
  const { sent, received, loss_pct: loss, p95_ms: p95, rtt_ms: rtt } = stats
  const isCounted = Number.isSafeInteger(sent) && Number.isSafeInteger(received)
  if (!isCounted || !isNumber(sent) || !isNumber(received) || !isNumber(loss)) return null
  if (sent < MIN_SENT || received < 0 || received > sent || loss < 0 || loss > 100) return null
  // Delay figures need enough answers. With 20 sent and 19 received, the loss counts, but `p95_ms`
  // is null, while `rtt_ms` needs just one answer.
  return {
    at: textOrNull(sample.at),
    room_id: textOrNull(sample.room_id),
    attempt_id: textOrNull(sample.attempt_id),
    sent,
    received,
    loss_pct: loss,
    p95_ms: received >= MIN_SENT && isNumber(p95) && p95 >= 0 ? p95 : null,
    rtt_ms: received > 0 && isNumber(rtt) && rtt >= 0 ? rtt : null,
  }
}

function summarizeSide(samples: Fields[], side: 'anchor' | 'node') {
  // A sample without stats for this side adds nothing, while unusable stats add a null, which is
  // later counted as invalid.
  const snapshots = samples.flatMap((sample) => {
    const stats = isRecord(sample.quality) && sample.quality[side]
    return isRecord(stats) ? [readSnapshot(sample, stats)] : []
  })
  const valid = snapshots.filter((snapshot) => snapshot !== null)
  // `latest` is the last valid snapshot in list order, so it can be older than the last sample.
  return {
    valid_sample_n: valid.length,
    invalid_sample_n: snapshots.length - valid.length,
    max_snapshot_loss_pct: highest(valid.map(({ loss_pct }) => loss_pct)),
    max_snapshot_p95_ms: highest(valid.map(({ p95_ms }) => p95_ms)),
    latest: valid.at(-1) ?? null,
  }
}

/** Summarises the quality of the rated room's network, measured by its own probes. Null: there is no history. */
export function qualitySummary(history: unknown, linkMode: string) {
  if (!isRecord(history)) return null
  const samples = Array.isArray(history.samples) ? history.samples.filter(isRecord) : []
  // `sample_n` counts all samples that are records, so it can exceed a side's valid and invalid
  // ones together.
  return {
    sample_n: samples.length,
    link_mode: linkMode || null,
    scope: 'overlapping_probe_snapshots_not_game_packets',
    anchor: summarizeSide(samples, 'anchor'),
    node: summarizeSide(samples, 'node'),
  }
}
