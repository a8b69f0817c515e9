import { toolEvidence, type ToolEvidence } from '../../helper/evidence/mac-tool'
import { powerShellArguments, powerShellOpening, powerShellProgram } from '../../helper/windows/powershell'
import { isRecord, isText } from '../../ipc/read'
import type { ProcessRunner } from '../../system/process-runner'

/** Large, because a script prints all its results again after each stage, and a VPN may add thousands of routes. */
const MAX_OUTPUT = 1_048_576
const MAX_LINES = 48
const FAILED = 'query_failed_or_timed_out'

/** How a script's run went. */
interface ScriptCollection {
  status: 'complete' | 'partial'
  /** The last phase that the script has announced. */
  phase: string
  budget_ms: number
  elapsed_ms: number
  completed_phases: { phase: string; elapsed_ms: number }[]
  reason?: typeof FAILED | 'incomplete_output'
  error_code?: ToolEvidence['error_code']
  terminated?: true
}

/** The script's last snapshot. `collection` tells how the run went. Without a snapshot, `status` says why. */
export interface ScriptResult {
  status: string
  collection?: ScriptCollection
  [field: string]: unknown
}

/**
 * Returns the first lines of every script for `runDiagnosticPowerShell`. They provide `input` as `$VslInput`. The
 * script must call `Write-DiagnosticPhase` before each stage, and with `complete` at its end. After each stage it
 * passes all its results to `Write-DiagnosticSnapshot`, so that they aren't lost if the script is killed later.
 */
export const diagnosticScriptPreamble = (input: unknown = null): string => `${powerShellOpening(input)}
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$DiagnosticWatch = [Diagnostics.Stopwatch]::StartNew()
function Write-DiagnosticLine($Record) {
  [Console]::Out.WriteLine((ConvertTo-Json -InputObject $Record -Compress -Depth 12))
  [Console]::Out.Flush()
}
function Write-DiagnosticPhase($Phase) {
  Write-DiagnosticLine @{ diagnostic_record = 'phase'; phase = $Phase; elapsed_ms = $DiagnosticWatch.ElapsedMilliseconds }
}
function Write-DiagnosticSnapshot($Value) {
  Write-DiagnosticLine @{ diagnostic_record = 'snapshot'; value = $Value }
}
`

function parseLine(line: string): Record<string, unknown> {
  try {
    const record: unknown = JSON.parse(line)
    return isRecord(record) ? record : {}
  } catch {
    return {}
  }
}

const isSnapshot = (value: unknown): value is ScriptResult =>
  isRecord(value) && (value.status === 'present' || value.status === 'partial')

function readOutput(stdout: string, phases: readonly string[]) {
  const completed: ScriptCollection['completed_phases'] = []
  let phase = 'startup'
  let reached = 0
  let snapshot: ScriptResult | null = null
  let isRecognised = true
  for (const line of stdout
    .replace(/^\uFEFF/, '')
    .split(/\r?\n/)
    .slice(0, MAX_LINES)) {
    if (!line.trim()) continue
    const { diagnostic_record: kind, phase: next, elapsed_ms: elapsed, value } = parseLine(line)
    const isTimed = Number.isSafeInteger(elapsed) && Number(elapsed) >= reached
    if (kind === 'phase' && isText(next) && phases.includes(next) && isTimed) {
      if (phase !== 'startup') completed.push({ phase, elapsed_ms: Number(elapsed) - reached })
      phase = next
      reached = Number(elapsed)
    } else if (kind === 'snapshot' && isSnapshot(value)) snapshot = value
    else isRecognised = false
  }
  return { completed, phase, snapshot, isWhole: isRecognised && phase === 'complete' && snapshot !== null }
}

/** Runs a script. `phases` are all names that the script may announce, including `complete`. Never rejects. */
export async function runDiagnosticPowerShell(
  script: string,
  signal: AbortSignal,
  budgetMs: number,
  phases: readonly string[],
  run: ProcessRunner,
  env: NodeJS.ProcessEnv = process.env,
): Promise<ScriptResult> {
  if (signal.aborted) return { status: 'cancelled' }
  const startedAt = performance.now()
  const { error, stdout } = await run(powerShellProgram(env), powerShellArguments(script), {
    timeout: budgetMs,
    maxBuffer: MAX_OUTPUT,
    signal,
  })
  if (signal.aborted) return { status: 'cancelled' }

  const { completed, phase, snapshot, isWhole } = readOutput(stdout, phases)
  const { error_code: code } = toolEvidence(error, signal)
  const failure = code === undefined ? {} : { error_code: code }
  const isTerminated = error?.killed || error?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
  const isComplete = !error && isWhole
  const collection: ScriptCollection = {
    status: isComplete ? 'complete' : 'partial',
    phase,
    budget_ms: budgetMs,
    elapsed_ms: Math.round(performance.now() - startedAt),
    completed_phases: completed,
    ...(!isComplete && { reason: error ? FAILED : 'incomplete_output' }),
    ...failure,
    ...(isTerminated && { terminated: true }),
  }
  if (snapshot) return { ...snapshot, status: isComplete ? snapshot.status : 'partial', collection }
  return error
    ? { status: 'unavailable', reason: FAILED, ...failure, collection }
    : { status: 'decode_failed', collection }
}
