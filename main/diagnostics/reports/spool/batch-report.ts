/*
 * Turns stored feedback entries into the description and the history of one report. Entries pass
 * through `closeForReport` first, and the closed copies then feed both `describeBatch` and
 * `batchHistory`. The history normally goes into a fully collected report. If that collection
 * fails, `reducedReport` wraps the same history in a smaller report that needs only the process's
 * own data and the local logs.
 */
import { readLogTails } from '../../../helper/evidence/log-tails'
import { untilAborted } from '../../../system/until-aborted'
import type { DiagnosticContext } from '../../context'
import type { DiagnosticReport } from '../../post-report'
import { redactObject } from '../../redact'
import type { Fields } from '../../shapes'
import { qualitySummary } from './quality-summary'
import { MAX_ENTRIES, type FeedbackEntry, type SignalKind } from './spool-file'

/**
 * Two hours. An older join failure is still listed in `automatic_events`, but no longer stands out
 * as `automatic_failure`.
 */
const FAILURE_TOLD_FOR_MS = 7_200_000
const LOGS_LIMIT_MS = 5000

/** The descriptions of reports. A report gets the first one whose kind it contains. */
const DESCRIPTIONS: [SignalKind | 'rating', string][] = [
  ['rating', '自动诊断：评价反馈'],
  ['quality_window', '自动诊断：房间链路质量异常'],
  ['game_crash', '自动诊断：游戏退出异常'],
  ['join_failure', '自动诊断：组网失败'],
  ['join_recovery', '自动诊断：组网恢复'],
  ['discovery', '自动诊断：局域网发现观察'],
]

/** Returns the entry for a report. A quality window that is still open is marked as incomplete. */
export function closeForReport(entry: FeedbackEntry): FeedbackEntry {
  if (!entry.signal) return entry
  const { signal } = entry
  if (signal.kind !== 'quality_window' || signal.data.status !== 'collecting') return entry
  // The change is made on copies, so the entry that was passed in keeps its `collecting` status.
  const data = { ...signal.data, status: 'incomplete', reason: 'post_window_not_finalized' }
  return { ...entry, signal: { ...signal, data } }
}

const kindOf = ({ signal }: FeedbackEntry) => signal?.kind ?? 'rating'

export function describeBatch(entries: FeedbackEntry[]): string {
  const kinds = new Set(entries.map(kindOf))
  // With a `game_crash` and a `quality_window` entry, the text for `quality_window` wins because
  // its row comes first. The `!` holds only while each kind has a row and `entries` isn't empty;
  // `stage` returns early when no entry is chosen.
  return DESCRIPTIONS.find(([kind]) => kinds.has(kind))![1]
}

/** Returns the evidence that a feedback report contains in place of the network's history. */
export function batchHistory(entries: FeedbackEntry[], now: number): Fields {
  const of = (...kinds: SignalKind[]) =>
    entries.filter(({ signal }) => signal !== undefined && kinds.includes(signal.kind))
  const ratings = entries.flatMap((entry) => (entry.rating ? [entry] : []))
  // Only the first failure in the order of the entries is singled out; the others appear just in
  // `automatic_events`.
  const failure = of('join_failure')[0]?.signal?.data
  const discovery = of('discovery')[0]?.signal?.data
  // A missing or unreadable time gives NaN, and a comparison with NaN is false, so such a failure
  // counts as recent.
  const isOld = now - Date.parse(String(failure?.at)) > FAILURE_TOLD_FOR_MS
  const capture = { purpose: 'immutable_feedback_batch', max_records: MAX_ENTRIES }
  return {
    ...(ratings[0] && {
      automatic_rating: ratings[0].rating,
      automatic_ratings: ratings.map((entry) => ({
        ...entry,
        quality_summary: qualitySummary(entry.history, entry.rating.linkMode),
      })),
      rating_capture: { host_snapshot_scope: 'upload_time_not_rating_time', ...capture },
    }),
    automatic_quality_windows: of('quality_window'),
    game_crash_evidence: of('game_crash'),
    automatic_events: of('join_failure', 'join_recovery', 'discovery'),
    ...(failure && !isOld && { automatic_failure: failure }),
    ...(discovery && { automatic_discovery: discovery }),
    feedback_capture: { host_snapshot_scope: 'upload_time_not_trigger_time', ...capture },
  }
}

interface ReducedReport {
  id: string
  description: string
  history: Fields
  /** The error that has prevented a full report. */
  failure: unknown
  /** The secrets that must be removed from the report. */
  secrets: string[]
}

/** Returns a report without a look at the machine, with only the stored evidence and the newest log lines. */
export async function reducedReport(
  { id, description, history, failure, secrets }: ReducedReport,
  { version, build, helperService }: DiagnosticContext,
): Promise<DiagnosticReport> {
  const deadline = AbortSignal.timeout(LOGS_LIMIT_MS)
  const sources = ['helper', 'netcore', 'install', 'install_state', 'helper_crash'] as const
  const reading = readLogTails(helperService.logPaths, sources, deadline)
  // Logs are optional here: any rejection gives null, and the report then goes out with the stored
  // evidence alone and a `scope` that mentions no logs.
  const tails = await untilAborted(deadline, reading).catch(() => null)
  const { platform, arch, execPath } = process
  const sections = {
    host: { platform, arch, execPath },
    components: [{ name: 'client', host: 'local', version, build }],
    network_history: history,
    helper: {
      status: 'unavailable',
      reason: 'full_collection_unavailable',
      collection_error: failure instanceof Error ? failure.message : String(failure),
      scope: tails?.logs.length ? 'frozen_feedback_metadata_with_local_logs' : 'frozen_feedback_metadata',
      ...(tails && { logs: tails.logs, log_files: tails.files, warnings: tails.warnings }),
    },
    warnings: tails?.warnings ?? [],
  }
  // Redaction covers all the sections at once, including the error message and the log lines. The
  // other members are added outside it, so text that may hold a secret belongs in `sections`.
  return {
    schema_version: 1,
    report_id: id,
    captured_at: new Date().toISOString(),
    description,
    ...redactObject(sections, secrets),
  }
}
