import { powerShellArguments, powerShellOpening, powerShellProgram } from '../../helper/windows/powershell'
import { isRecord } from '../../ipc/read'
import { errorCodeOf } from '../../system/error-code'
import type { RunResult } from '../../system/process-runner'
import type { Fields } from '../shapes'
import type { Machine } from './machine'

export const MAX_EVIDENCE_BYTES = 131_072

/** The part of `Machine` that `DiagnosticContext` has too, so that `collectReport` can pass its context. */
export type EvidenceMachine = Pick<Machine, 'platform' | 'run'>

/** Returns the JSON object that a program has printed, or a record that says why there is none. */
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
    // The output isn't JSON. It gets the same status as JSON that isn't an object.
  }
  return { status: 'decode_failed' }
}

/** Returns the first lines of a script for `runEncodedPowerShell`, which must pass all system texts to `Limit-Text`. */
export const encodedScriptOpening = (input: unknown = null): string => `${powerShellOpening(input)}
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
function Limit-Text($Value) {
  if ($null -eq $Value) { return $null }
  $Text = [string]$Value
  if ($Text.Length -gt 160) { $Text.Substring(0, 160) } else { $Text }
}
`

/** Runs a script that prints one JSON object at its end. Never rejects. */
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
