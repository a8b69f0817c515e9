import type { OverlayJoinReport } from '../../../bridge'
import type { DiagnosticContext } from '../context'
import { isPausedUntil } from '../paused-until'
import type { IncidentJournal } from '../records/incident-journal'
import type { Fields } from '../shapes'
import { discoveryEvidenceEligible } from './automatic/discovery-evidence'
import { joinFailureFindings } from './automatic/join-findings'
import { readLowRating } from './automatic/low-rating'
import type { FeedbackSpool } from './feedback-spool'
import type { SignalKind } from './spool/spool-file'

const SPACING_MS = 900_000
/** A room that has failed this often is reported even if another report was sent less than 15 minutes ago. */
const STUBBORN_FAILURES = 3

interface Deps {
  context: () => DiagnosticContext
  journal: Pick<IncidentJournal, 'record'>
  spool: Pick<FeedbackSpool, 'enqueue' | 'enqueueEvidence' | 'resume'>
}

/**
 * Reports to the platform, without asking the user: rooms whose network fails or comes back, low ratings, and what was
 * seen of a game's search for players. No function here throws, and no caller has to wait.
 */
export function createAutoDiagnosticsReporter({ context, journal, spool }: Deps) {
  const nextAt = { join_failure: 0, join_recovery: 0, discovery: 0 }
  /** How often the network of each room has failed since it was last online. */
  const failures = new Map<string, number>()
  const reportedRooms = new Set<string>()

  function takeTurn(kind: keyof typeof nextAt, isUrgent = false): boolean {
    if (isPausedUntil(nextAt[kind], SPACING_MS) && !isUrgent) return false
    nextAt[kind] = Date.now() + SPACING_MS
    return true
  }

  async function send(kind: SignalKind, roomId: string, data: Fields, history: object) {
    await spool.enqueueEvidence(kind, roomId, data, history)
    await spool.resume()
  }

  async function failed(report: OverlayJoinReport) {
    const { roomId, errorClass } = report
    const { networkHistory, helperService } = context()
    const count = (failures.get(roomId) ?? 0) + 1
    failures.set(roomId, count)
    const connect = helperService.lifecycle
      .helperLifecycleHistory()
      .findLast(({ stage }) => stage === 'connect')
    const failure = { room_id: roomId, error_class: errorClass, error_code: connect?.error_code }
    void journal.record('failure', failure, networkHistory())

    const isStubborn = count === STUBBORN_FAILURES && !reportedRooms.has(roomId)
    if (!takeTurn('join_failure', isStubborn)) return
    reportedRooms.add(roomId)
    const history = networkHistory(roomId)
    const data = {
      ...report,
      diagnostics: joinFailureFindings(report, history, connect),
      consecutive_failures: count,
      at: new Date().toISOString(),
    }
    await send('join_failure', roomId, data, history)
  }

  async function cameOnline({ roomId, elapsedMs }: OverlayJoinReport) {
    failures.delete(roomId)
    reportedRooms.delete(roomId)
    const { session, networkHistory } = context()
    const id = session()?.id
    const recovery = { room_id: roomId, elapsed_ms: elapsedMs }
    const incident = await journal.record('recovered', recovery)
    if (!incident || session()?.id !== id || !takeTurn('join_recovery')) return
    const data = { incident_id: incident, ...recovery, at: new Date().toISOString() }
    await send('join_recovery', roomId, data, networkHistory(roomId))
  }

  async function discovered(observation: Fields) {
    const { session, networkHistory } = context()
    if (!discoveryEvidenceEligible(observation.evidence) || !session() || !takeTurn('discovery')) return
    const roomId = String(observation.room_id)
    const data = { ...observation, at: new Date().toISOString() }
    await send('discovery', roomId, data, networkHistory(roomId))
  }

  async function rated(value: unknown) {
    const rating = readLowRating(value)
    if (!rating) return
    await spool.enqueue(rating, context().networkHistory(String(rating.roomId)))
    await spool.resume()
  }

  /** Ignores errors: a report that fails must not disturb the caller. */
  const quietly =
    <Value>(handle: (value: Value) => Promise<void>) =>
    (value: Value): void =>
      void handle(value).catch(() => {})

  return {
    report: quietly(async (report: OverlayJoinReport) => {
      if (!context().session()) return
      await (report.outcome === 'failed' ? failed(report) : cameOnline(report))
    }),
    /** Takes a rating from a page. It is unchecked until `readLowRating` has read it. */
    rating: quietly(rated),
    discovery: quietly(discovered),
  }
}
