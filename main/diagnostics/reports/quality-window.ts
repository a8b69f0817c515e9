import type { OverlayQualityRecord } from '../../../bridge'
import type { OverlayHistorySnapshot } from '../../overlay'
import type { DiagnosticContext } from '../context'
import type { FeedbackSpool } from './feedback-spool'

export interface QualityWindowCapture {
  observe(record: OverlayQualityRecord): void
  stateChanged(): void
  dispose(): void
}

export interface QualityCaptureIdentity {
  account: string
  session: string
  token: string
  room: string | null
  epoch: number | null
  core: string | null
}

interface Deps {
  spool: FeedbackSpool
  context: () => DiagnosticContext
  history: (roomId: string) => OverlayHistorySnapshot
  identity: () => QualityCaptureIdentity | null
}

export function createQualityWindowCapture(_deps: Deps): QualityWindowCapture {
  return { observe: () => {}, stateChanged: () => {}, dispose: () => {} }
}
