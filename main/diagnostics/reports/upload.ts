import type { DiagnosticUploadResult, ProblemContext } from '../../../bridge'
import { refuse } from '../../ipc/registry'
import type { DiagnosticContext } from '../context'

export async function uploadDiagnosticReport(
  _description: string,
  _context: DiagnosticContext,
  _problem?: ProblemContext,
): Promise<DiagnosticUploadResult> {
  return refuse('这个版本还没有这项诊断功能')
}
