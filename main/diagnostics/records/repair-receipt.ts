import { randomUUID } from 'node:crypto'
import os from 'node:os'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import {
  isRepairStage,
  type RepairOrigin,
  type RepairProgressEvent,
  type RepairResult,
  type RepairStage,
} from '../../../bridge'
import { isRecord, isText } from '../../ipc/read'
import type { DiagnosticContext } from '../context'
import type { DiagnosticReport } from '../post-report'
import { redactObject } from '../redact'
import type { Fields } from '../shapes'
import {
  assessRepair,
  summarizeRepairResult,
  type RepairAssessment,
  type RepairResultSummary,
  type ServiceSnapshot,
} from './repair-assessment'

const MAX_STEPS = 128
const MAX_STEP_MS = 600_000

const OUTCOMES = {
  running: '',
  succeeded: '成功',
  failed: '失败',
  cancelled: '取消',
  timed_out: '超时',
  interrupted: '结果未确认',
}

interface RepairStep {
  stage: RepairStage
  state: RepairProgressEvent['state']
  received_at: string
  at?: string
  elapsed_ms?: number
  /** Who has measured the time: the helper's installer (`native`) or the client. */
  timing_source?: 'native' | 'client_observed'
  error_code?: number
}

/** The record of a repair, which is also reported. */
export interface RepairRecord {
  id: string
  purpose: 'helper_service_repair'
  source: RepairOrigin
  variant: string
  started_at: string
  outcome: keyof typeof OUTCOMES
  steps: RepairStep[]
  steps_truncated?: true
  operation_id?: string
  service_before?: ServiceSnapshot
  service_after?: ServiceSnapshot
  native_evidence?: Fields
  launchd_log?: unknown
  finished_at?: string
  elapsed_ms?: number
  result?: RepairResultSummary
  /** Set if the service was only examined after a restart of the client, and not right after the repair. */
  completion_observation?: 'after_client_restart'
  assessment?: RepairAssessment
}

/** The content of a receipt's file: the record of the repair, and how far its delivery to the platform has got. */
export interface RepairReceipt {
  schema_version: 1
  receipt: RepairRecord
  client: Pick<DiagnosticContext, 'version' | 'build' | 'channel'>
  host: { platform: string; arch: string; osRelease: string }
  delivery: {
    attempts: number
    next_at: number
    last_status?: number
    report_id?: string
    uploaded_at?: string
  }
  /** The compressed report. It is never changed after it has been saved, so every attempt sends the same report. */
  payload_base64?: string
}

const isOperationId = (id: unknown): id is string => isText(id) && /^([0-9a-f]{32}|[0-9a-f-]{36})$/i.test(id)
const isDuration = (ms: unknown): ms is number =>
  typeof ms === 'number' && Number.isFinite(ms) && ms >= 0 && ms <= MAX_STEP_MS

export function createReceipt(
  source: RepairOrigin,
  variant: string,
  { version, build, channel }: DiagnosticContext,
  now: number,
): RepairReceipt {
  return {
    schema_version: 1,
    receipt: {
      id: randomUUID(),
      purpose: 'helper_service_repair',
      source,
      variant,
      started_at: new Date(now).toISOString(),
      outcome: 'running',
      steps: [],
    },
    client: { version, build, channel },
    host: { platform: process.platform, arch: process.arch, osRelease: os.release() },
    delivery: { attempts: 0, next_at: 0 },
  }
}

const timeOf = ({ at, received_at }: RepairStep) => Date.parse(at ?? received_at)

/** Returns the time since the step began, for installers that don't measure it. */
function observeDuration(steps: RepairStep[], step: RepairStep): Partial<RepairStep> {
  const begun = steps.findLast(({ stage, state }) => stage === step.stage && state === 'running')
  const elapsed = begun && timeOf(step) - timeOf(begun)
  return isDuration(elapsed) ? { elapsed_ms: elapsed, timing_source: 'client_observed' } : {}
}

/** Adds a step to the record. Returns false, and adds nothing, if it belongs to another operation or isn't valid. */
export function addStep(record: RepairRecord, event: RepairProgressEvent, now: number): boolean {
  const { operationId, stage, state, at, elapsedMs, errorCode } = event
  const isKnown = isRepairStage(stage) && ['running', 'succeeded', 'failed'].includes(state)
  const isOurs = isOperationId(operationId) && operationId === (record.operation_id ?? operationId)
  if (!isKnown || !isOurs) return false
  record.operation_id = operationId
  const step: RepairStep = {
    stage,
    state,
    received_at: new Date(now).toISOString(),
    ...(isText(at) && !Number.isNaN(Date.parse(at)) && { at: new Date(at).toISOString() }),
    ...(isDuration(elapsedMs) && { elapsed_ms: elapsedMs, timing_source: 'native' }),
    ...(Number.isSafeInteger(errorCode) && { error_code: errorCode }),
  }
  if (state !== 'running' && step.elapsed_ms === undefined)
    Object.assign(step, observeDuration(record.steps, step))
  record.steps.push(step)
  if (record.steps.length > MAX_STEPS) {
    record.steps.shift()
    record.steps_truncated = true
  }
  return true
}

export function finishRecord(record: RepairRecord, result: RepairResult, now: number) {
  record.finished_at = new Date(now).toISOString()
  record.elapsed_ms = Math.max(now - Date.parse(record.started_at), 0)
  record.result = summarizeRepairResult(result)
  if (isOperationId(result.operationId)) record.operation_id = result.operationId
  const { ok, cancelled, timed_out: timedOut } = record.result
  record.outcome = cancelled ? 'cancelled' : timedOut ? 'timed_out' : ok ? 'succeeded' : 'failed'
}

/** Creates the report that is sent, unless there is one already. */
export async function freezeReceipt(file: RepairReceipt, secrets: readonly string[]) {
  if (file.payload_base64) return
  const { receipt, client, host } = file
  receipt.assessment = assessRepair(receipt)
  const report: DiagnosticReport = {
    schema_version: 1,
    report_id: receipt.id,
    captured_at: receipt.finished_at!,
    description: `自动诊断：组网服务修复（${OUTCOMES[receipt.outcome]}）`,
    host,
    components: [{ name: 'client', host: 'local', ...client }],
    helper: { status: 'compact_repair_report' },
    network_history: { automatic_helper_repair: receipt },
    warnings: [],
  }
  const bytes = await promisify(gzip)(JSON.stringify(redactObject(report, secrets)))
  file.payload_base64 = bytes.toString('base64')
}

/** Returns null if the file isn't a receipt. `id` is the id in the file's name. */
export function readReceipt(text: string, id: string): RepairReceipt | null {
  let file: unknown
  try {
    file = JSON.parse(text)
  } catch {
    return null
  }
  if (!isRecord(file) || !isRecord(file.receipt) || !isRecord(file.delivery)) return null
  const { receipt, delivery } = file
  const isValid =
    file.schema_version === 1 &&
    receipt.id === id &&
    receipt.purpose === 'helper_service_repair' &&
    Array.isArray(receipt.steps) &&
    isText(receipt.outcome) &&
    Object.hasOwn(OUTCOMES, receipt.outcome) &&
    Number.isSafeInteger(delivery.attempts) &&
    Number(delivery.attempts) >= 0 &&
    Number.isFinite(delivery.next_at)
  return isValid ? (file as unknown as RepairReceipt) : null
}
