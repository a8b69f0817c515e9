import type { ProcessRunner, RunError, RunResult } from '../../system/process-runner'
import { windowsTool } from '../../system/windows-tool'

interface Script {
  text: string
  /** What the script finds as `$VslInput`. */
  input: unknown
  timeout: number
}

const base64 = (text: string, encoding: BufferEncoding) => Buffer.from(text, encoding).toString('base64')

/** The path of Windows' own PowerShell. PATH isn't used, because it could name another program. */
export const powerShellProgram = (env: NodeJS.ProcessEnv): string =>
  windowsTool(env, 'WindowsPowerShell', 'v1.0', 'powershell.exe')

export const powerShellArguments = (text: string): string[] => [
  '-NoProfile',
  '-NonInteractive',
  '-EncodedCommand',
  base64(text, 'utf16le'),
]

/**
 * The first lines of every script. Values are passed as encoded JSON, never as a part of the script: a user's name can
 * contain quotes, and PowerShell treats even typographic quotes as the end of a text.
 */
export const powerShellOpening = (input: unknown): string => `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$env:PSModulePath = "$PSHOME\\Modules"
$VslInput = ConvertFrom-Json ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${base64(JSON.stringify(input), 'utf8')}')))
`

export function runPowerShell(
  run: ProcessRunner,
  env: NodeJS.ProcessEnv,
  script: Script,
): Promise<RunResult> {
  const text = powerShellOpening(script.input) + script.text
  return run(powerShellProgram(env), powerShellArguments(text), { timeout: script.timeout })
}

/** Returns an error for the user. The system's own message would contain the whole encoded script. */
export const powerShellFailure = ({ code, killed }: RunError) =>
  new Error(killed ? 'PowerShell 执行超时' : `PowerShell 执行失败：${code ?? '未知错误'}`)
