/*
 * Explains a failed join for a report, from the best source available. Findings of the helper win;
 * otherwise the last connection and the newest telling event each add one, and a general message
 * is the last resort, so the list is never empty.
 */
import type { OverlayFinding, OverlayJoinReport } from '../../../../bridge'
import type { HelperLifecycleEvent } from '../../../helper/lifecycle'
import { isText } from '../../../ipc/read'
import type { OverlayHistorySnapshot } from '../../../overlay'

const TELLING_EVENTS = ['core_exited', 'rung_timeout', 'join_result']
/** The error classes that the client's repair can help against. */
const FIXABLE = ['helper_unavailable', 'needs_system_approval']

/**
 * `a b` becomes `unknown`, as does an empty name or one of 65 characters.
 */
const safeErrorClass = (name: string) => (/^[\w-]{1,64}$/.test(name) ? name : 'unknown')

/** Returns why a join failed: the helper's findings, or else what the events before the failure suggest. */
export function joinFailureFindings(
  { diagnostics, errorClass }: OverlayJoinReport,
  { events }: Pick<OverlayHistorySnapshot, 'events'>,
  connect?: HelperLifecycleEvent,
): OverlayFinding[] {
  // A finding without a textual code is dropped and doesn't keep the fallbacks from being used.
  const found = diagnostics.filter(({ code }) => isText(code))
  if (found.length > 0) return found

  const code = safeErrorClass(errorClass)
  const finding = (message: string, fixable = FIXABLE.includes(code)): OverlayFinding => ({
    code,
    severity: 'error',
    message,
    fixable,
  })
  const findings: OverlayFinding[] = []
  if (connect?.error_code !== undefined)
    findings.push(finding(`组网服务连接阶段失败（${connect.error_code}）`))
  const event = events.findLast(({ kind }) => TELLING_EVENTS.includes(kind))
  if (event) {
    const { kind, error_class: reason } = event
    // The explicit false overrides the default, so an event isn't marked fixable even when the
    // error class is.
    findings.push(finding(`最近事件 ${kind}${isText(reason) && reason ? `（${reason}）` : ''}`, false))
  }
  return findings.length > 0
    ? findings
    : [finding(`组网失败：${code}（报告生成时缺少更细 Finding，已用 errorClass 占位）`)]
}
