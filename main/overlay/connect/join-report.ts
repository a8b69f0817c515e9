import type { OverlayErrorClass, OverlayFinding, OverlayTarget } from '../../../bridge'
import { identifier } from '../history/history-records'
import type { OverlayMachine } from '../machine'
import { genericPortConflict, portConflictFindings } from '../recovery/port-findings'
import type { RunningCore } from '../running-core'
import { effectiveLadder } from './ladder'

const TAIL_LINES = 40
const LINE_LENGTH = 300

const isPortConflict = (finding: OverlayFinding) => finding.code === 'port_conflict'

function withPortConflict(findings: OverlayFinding[], tail: string[]): OverlayFinding[] {
  const found = portConflictFindings(tail)
  if (found.length > 0) return [...found, ...findings.filter((finding) => !isPortConflict(finding))]
  return findings.some(isPortConflict) ? findings : [genericPortConflict, ...findings]
}

interface Outcome {
  errorClass?: OverlayErrorClass
  findings?: OverlayFinding[]
  elapsedMs?: number
}

/** Says how an attempt ended: to the page and the diagnostics, and in the history. */
export function emitReport(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore | null,
  outcome: 'online' | 'failed',
  { errorClass = '', findings = [], elapsedMs }: Outcome = {},
) {
  const now = overlay.now()
  const failed = outcome === 'failed'
  const tail = (failed && core?.backend.tail()) || []
  if (failed) overlay.history.endStep('failed')
  overlay.history.event('join_result', { outcome, error_class: identifier(errorClass) })
  if (failed)
    overlay.trace(
      'join_failed',
      {
        error_class: errorClass,
        rung: core?.rung ?? 0,
        retry_in_ms: Math.max(0, overlay.notBefore - now),
      },
      target.roomId,
    )

  const known = findings.length > 0 ? findings : overlay.state.diagnostics
  const sinceStart = overlay.attemptStartedAt ? now - overlay.attemptStartedAt : 0
  const coreTail = tail
    .slice(-TAIL_LINES)
    .map((line) => (line.length > LINE_LENGTH ? `${line.slice(0, LINE_LENGTH)}...` : line))
  overlay.emit('report', {
    roomId: target.roomId,
    provider: target.lease.provider,
    outcome,
    rung: core?.rung ?? 0,
    rungName: core?.rungName ?? effectiveLadder(target)[0]?.name ?? '',
    elapsedMs: Math.max(0, elapsedMs ?? sinceStart),
    errorClass,
    diagnostics: failed && errorClass === 'port_conflict' ? withPortConflict(known, tail) : known,
    ...(coreTail.length > 0 && { coreTail }),
  })
}
