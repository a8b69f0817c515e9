import { errorCodeOf } from '../../system/error-code'
import type { ProcessRunner, RunError } from '../../system/process-runner'

export interface ToolEvidence {
  status: 'present' | 'cancelled' | 'unavailable'
  error_code?: number | string
  signal?: string
}

interface ToolRun {
  evidence: ToolEvidence
  stdout: string
  stderr: string
}

export function toolEvidence(error: RunError | null, signal: AbortSignal): ToolEvidence {
  if (signal.aborted) return { status: 'cancelled' }
  if (!error) return { status: 'present' }
  const code = errorCodeOf(error)
  return {
    status: 'unavailable',
    ...(code !== undefined && { error_code: code }),
    ...(error.signal && /^SIG[A-Z0-9]{1,16}$/.test(error.signal) && { signal: error.signal }),
  }
}

/** Runs one of the system's own tools in the C locale, so that its output can be read on every machine. */
export async function runMacTool(
  file: string,
  args: string[],
  signal: AbortSignal,
  run: ProcessRunner,
  timeout = 1500,
  maxBuffer = 32_768,
): Promise<ToolRun> {
  if (signal.aborted) return { evidence: { status: 'cancelled' }, stdout: '', stderr: '' }
  const env = { PATH: '/usr/bin:/bin', LC_ALL: 'C' }
  const { error, stdout, stderr } = await run(file, args, { timeout, maxBuffer, signal, env })
  return { evidence: toolEvidence(error, signal), stdout, stderr }
}
