import type { LowRatingReport, OverlayJoinReport } from '../../../bridge'
import type { DiagnosticContext, Fields } from '../context'
import type { IncidentJournal } from '../records/incident-journal'
import type { FeedbackSpool } from './feedback-spool'

export interface AutoDiagnosticsReporter {
  report(report: OverlayJoinReport): void
  rating(report: LowRatingReport): void
  discovery(observation: Fields): void
  resume(): Promise<void>
}

interface Deps {
  context: () => DiagnosticContext
  journal: IncidentJournal
  spool: FeedbackSpool
}

export function createAutoDiagnosticsReporter(_deps: Deps): AutoDiagnosticsReporter {
  return { report: () => {}, rating: () => {}, discovery: () => {}, resume: async () => {} }
}
