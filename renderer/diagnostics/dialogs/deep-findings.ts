import type { DeepDiagnosticsCheck, DeepDiagnosticsReport } from '../../../bridge'
import type { Tone } from '../../ui'

interface Finding {
  text: string
  tone: Tone
}

const outcomes: Record<DeepDiagnosticsCheck['status'], Finding> = {
  pass: { text: '正常', tone: 'success' },
  unavailable: { text: '不通', tone: 'danger' },
  cancelled: { text: '已停止', tone: 'idle' },
}

function peerFinding({ state, helper }: DeepDiagnosticsReport): Finding {
  if (state === 'cancelled') return outcomes.cancelled
  const { passed, warnings, failed } = Object(helper?.layered_network) as Record<string, unknown>
  if (Number(failed) > 0) return { text: '异常', tone: 'danger' }
  if (Number(warnings) > 0) return { text: '需关注', tone: 'warning' }
  return Number(passed) > 0 ? outcomes.pass : { text: '没有结果', tone: 'idle' }
}

/** Summarizes a run in a few words, for users who don't read the full report. */
export function deepFindings(report: DeepDiagnosticsReport): Finding[] {
  const checks = report.checks.map(({ layer, status }) => {
    const { text, tone } = outcomes[status]
    return { text: `${layer === 'diagnostic' ? '诊断过程' : layer} ${text}`, tone }
  })
  if (!report.peer_ip || report.state === 'running') return checks
  const { text, tone } = peerFinding(report)
  return [...checks, { text: `测试对端 ${text}`, tone }]
}
