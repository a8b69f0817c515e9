import { powerShellArguments, powerShellOpening, powerShellProgram } from '../../helper/windows/powershell'
import { isRecord } from '../../ipc/read'
import { errorCodeOf } from '../../system/error-code'
import type { RunResult } from '../../system/process-runner'
import type { Fields } from '../shapes'
import type { Machine } from './machine'

export const MAX_EVIDENCE_BYTES = 131_072

/** A `DiagnosticContext` fits too: `collectReport` passes its own. */
export type EvidenceMachine = Pick<Machine, 'platform' | 'run'>

/** The one JSON object that a program has printed, or why there is none. */
export function readEvidence({ error, stdout }: RunResult, signal: AbortSignal, reason: string): Fields {
  if (signal.aborted) return { status: 'cancelled', reason }
  if (error) {
    const code = errorCodeOf(error)
    return { status: 'unavailable', reason, ...(code !== undefined && { error_code: code }) }
  }
  try {
    const value: unknown = JSON.parse(stdout.replace(/^\uFEFF/, '').trim())
    if (isRecord(value)) return value
  } catch {
    // No JSON is `decode_failed`, like JSON that is no object.
  }
  return { status: 'decode_failed' }
}

/** Opens the scripts for `runEncodedPowerShell`, whose texts from the system all go through `Limit-Text`. */
export const encodedScriptOpening = (input: unknown = null): string => `${powerShellOpening(input)}
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
function Limit-Text($Value) {
  if ($null -eq $Value) { return $null }
  $Text = [string]$Value
  if ($Text.Length -gt 160) { $Text.Substring(0, 160) } else { $Text }
}
`

/** For scripts that print one object at their end. Never rejects. */
export async function runEncodedPowerShell(
  script: string,
  signal: AbortSignal,
  limitMs: number,
  { platform, run }: EvidenceMachine,
): Promise<Fields> {
  if (platform !== 'win32') return { status: 'unsupported' }
  if (signal.aborted) return { status: 'cancelled' }
  const options = { timeout: limitMs, maxBuffer: MAX_EVIDENCE_BYTES, signal }
  const result = await run(powerShellProgram(process.env), powerShellArguments(script), options)
  return readEvidence(result, signal, 'query_failed_or_timed_out')
}
