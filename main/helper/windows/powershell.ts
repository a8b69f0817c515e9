import type { ProcessRunner, RunError, RunResult } from '../../system/process-runner'
import { windowsTool } from '../../system/windows-tool'

interface Script {
  text: string
  /** What the script finds as `$VslInput`. */
  input: unknown
  timeout: number
}

const base64 = (text: string, encoding: BufferEncoding) => Buffer.from(text, encoding).toString('base64')

/** Windows' own PowerShell, whatever PATH says. */
export const powerShellProgram = (env: NodeJS.ProcessEnv): string =>
  windowsTool(env, 'WindowsPowerShell', 'v1.0', 'powershell.exe')

export const powerShellArguments = (text: string): string[] => [
  '-NoProfile',
  '-NonInteractive',
  '-EncodedCommand',
  base64(text, 'utf16le'),
]

/**
 * The first lines of every script. Values travel as encoded JSON and never as part of the script: an account's name
 * may hold any kind of quote, and PowerShell takes typographic ones for real ones.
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

/** For the user: the system's own message would hold the whole encoded script. */
export const powerShellFailure = ({ code, killed }: RunError) =>
  new Error(killed ? 'PowerShell 执行超时' : `PowerShell 执行失败：${code ?? '未知错误'}`)
