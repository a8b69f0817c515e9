import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { RepairResult } from '../../../bridge/records/repair'
import { isRecord, isText } from '../../ipc/read'
import type { ProcessRunner, RunResult } from '../../system/process-runner'
import type { CommandTraces } from '../evidence/command-trace'
import type { RepairProgress } from '../installation'
import { restoreSystemComponents, type RestoredComponents } from './components'
import type { ClientBuild } from './downloads'
import { watchInstallLog } from './install-log'
import { assertInstallPath } from './install-path'
import { DECLINED, repairFailureMessage } from './repair-message'
import { systemComponents } from './system-install'

export interface RepairMachine {
  run: ProcessRunner
  env: NodeJS.ProcessEnv
  fetch: (url: string, init: RequestInit) => Promise<Response>
  traces: Pick<CommandTraces, 'spawnTracedHelperCommand'>
  /** The path of the log of the helper's installer. */
  installLog?: string
}

/** Repairs the service with the given helper program. */
export type WindowsRepair = (helper: string, onProgress?: RepairProgress) => Promise<RepairResult>

/** What the helper's repair commands print when they end. */
interface HelperRepairOutput {
  ok?: unknown
  operation_id?: unknown
  stage?: unknown
  error_code?: unknown
  error_reason?: unknown
  exit_code?: unknown
  timed_out?: unknown
  cancelled?: unknown
}

const stageOf = (value: unknown) => (isText(value) && /^[a-z_]{1,32}$/.test(value) ? value : 'spawn')
const reasonOf = (value: unknown) => (isText(value) && /^[a-z_]{1,40}$/.test(value) ? value : undefined)
const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined)
const SPAWN_REASONS: Record<string, string> = { EPERM: 'spawn_blocked', ENOENT: 'component_missing' }

function readOutput(stdout: string): HelperRepairOutput {
  try {
    const output: unknown = JSON.parse(stdout.trim())
    return isRecord(output) ? output : {}
  } catch {
    return {}
  }
}

function readResult(operationId: string, { error, stdout }: RunResult): RepairResult {
  const output = readOutput(stdout)
  const result: RepairResult = {
    ok: !error && output.ok === true && output.operation_id === operationId,
    operationId,
    stage: stageOf(output.stage) as RepairResult['stage'],
    errorCode: numberOf(output.error_code) ?? error?.code ?? undefined,
    errorReason: reasonOf(output.error_reason) ?? SPAWN_REASONS[String(error?.code)],
    exitCode: numberOf(output.exit_code),
    timedOut: output.timed_out === true || error?.killed === true || undefined,
  }
  if (output.cancelled === true || result.errorCode === DECLINED)
    return { ...result, ok: false, cancelled: true, message: repairFailureMessage({ errorCode: DECLINED }) }
  return result.ok ? result : { ...result, message: repairFailureMessage(result) }
}

/** Runs a command of the helper program, which asks for administrator rights itself. Its log tells how far it is. */
async function runHelper(
  machine: RepairMachine,
  program: string,
  command: string,
  operationId: string,
  onProgress?: RepairProgress,
  options: string[] = [],
): Promise<RepairResult> {
  onProgress?.({ operationId, stage: 'elevation', state: 'running' })
  const stopFollowing =
    onProgress && machine.installLog ? watchInstallLog(machine.installLog, operationId, onProgress) : null
  const outcome = await machine.traces.spawnTracedHelperCommand(
    'repair',
    machine.run,
    program,
    [command, `--operation-id=${operationId}`, ...options],
    { timeout: 200_000, maxBuffer: 16_384 },
  )
  await stopFollowing?.()
  return readResult(operationId, outcome)
}

interface Options {
  /** True if the service has an installation of its own, which keeps a copy of the helper for recovery. */
  split?: boolean
  restore?: () => Promise<RestoredComponents>
}

export async function repairWindowsHelper(
  machine: RepairMachine,
  helper: string,
  onProgress?: RepairProgress,
  { split = false, restore }: Options = {},
): Promise<RepairResult> {
  const operationId = randomUUID()
  const resources = path.dirname(helper)
  const isMissing = systemComponents.some((name) => !existsSync(path.join(resources, name)))

  async function restoreComponents(): Promise<RepairResult> {
    const failure = { ok: false, operationId, errorCode: 'ENOENT' }
    if (!split || !restore) return { ...failure, stage: 'spawn', message: '缺少组网组件，请重新安装客户端' }
    const report = (state: 'running' | 'succeeded' | 'failed') =>
      onProgress?.({ operationId, stage: 'download_components', state })
    report('running')
    let restored: RestoredComponents
    try {
      restored = await restore()
    } catch (error) {
      report('failed')
      const text = error instanceof Error && error.message ? `（${error.message}）` : ''
      const message = `自动下载组网组件失败${text}，请检查网络后重试，或重新安装客户端`
      return { ...failure, stage: 'component_restore', message }
    }
    report('succeeded')
    const source = `--source-dir=${restored.payload}`
    try {
      return await runHelper(machine, restored.helper, 'install-system-components', operationId, onProgress, [
        source,
      ])
    } finally {
      await restored.cleanUp()
    }
  }

  if (!split) {
    const errorCode = await assertInstallPath(helper, isMissing, machine)
    if (errorCode !== null) {
      const failure = { operationId, stage: 'install_path' as const, errorCode }
      return { ...failure, ok: false, message: repairFailureMessage(failure) }
    }
  }
  const recovery = path.join(resources, '..', 'recovery', 'vostrala-helper.exe')
  if (isMissing && (!split || !existsSync(recovery))) return restoreComponents()
  const program = split && isMissing ? recovery : helper
  const result = await runHelper(machine, program, split ? 'repair-split' : 'repair', operationId, onProgress)
  const needsComponents = result.stage === 'component_restore' || result.stage === 'spawn'
  return !result.ok && !result.cancelled && split && restore && needsComponents ? restoreComponents() : result
}

/** Repairs the installation that the system service runs from. Missing components are downloaded. */
export const bindSystemRepair =
  (machine: RepairMachine, build: ClientBuild): WindowsRepair =>
  (helper, onProgress) =>
    repairWindowsHelper(machine, helper, onProgress, {
      split: true,
      restore: () => restoreSystemComponents(build, machine),
    })
