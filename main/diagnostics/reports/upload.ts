import { randomUUID } from 'node:crypto'
import { setMaxListeners } from 'node:events'
import { setImmediate } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { DiagnosticUploadResult, OnlineSession, ProblemContext } from '../../../bridge'
import { isRecord, isText } from '../../ipc/read'
import { refuse } from '../../ipc/registry'
import { untilAborted } from '../../system/until-aborted'
import type { DiagnosticContext } from '../context'
import { postDiagnosticReport, type DiagnosticReport } from '../post-report'
import { redactObject } from '../redact'
import type { Fields } from '../shapes'
import { collectReport } from './collect'
import { validateProblemContext } from './problem-context'

const MAX_DESCRIPTION = 2000
const LIMIT_MS = 60_000
const OWNER_CHECK_MS = 200
const MAX_JSON_BYTES = 6_291_456
const MAX_BYTES = 2_097_152

const REFUSALS: Record<number, string> = {
  401: '登录状态已变化，请重新登录后上传',
  403: '登录状态已变化，请重新登录后上传',
  409: '登录状态已变化，请重新登录后上传',
  429: '上传过于频繁，请稍后再试',
  503: '诊断上传暂不可用，请稍后重试',
}

let isUploading = false

/** Aborts the upload when its time is up or its account isn't signed in any more. */
function guard({ session }: DiagnosticContext, owner: OnlineSession) {
  const ending = new AbortController()
  // On Windows this signal has more than ten listeners, one for each running program. Node.js would warn of a leak.
  setMaxListeners(0, ending.signal)
  const end = (sentence: string) => ending.abort(new Error(sentence))
  function checkOwner() {
    const now = session()
    if (now?.id !== owner.id || now.token !== owner.token) end('账号已切换，请重新上传')
  }
  const timers = [
    setTimeout(end, LIMIT_MS, '收集或上传超时，请重试'),
    setInterval(checkOwner, OWNER_CHECK_MS),
  ]
  return {
    signal: ending.signal,
    /** Throws if the upload was aborted, or if the account has changed since the last regular check. */
    check() {
      checkOwner()
      ending.signal.throwIfAborted()
    },
    stop: () => timers.forEach(clearInterval),
  }
}

type Guard = ReturnType<typeof guard>

/** Redacts one part after another. A long history takes time, and must not block the control of the room's network. */
async function redactSections<Sections extends object>(sections: Sections, secrets: string[]) {
  const redacted: Fields = {}
  for (const [name, section] of Object.entries(sections)) {
    if (!isRecord(section)) {
      redacted[name] = redactObject(section, secrets)
      continue
    }
    const members: Fields = {}
    for (const [key, member] of Object.entries(section)) {
      Object.assign(members, redactObject({ [key]: member }, secrets))
      await setImmediate()
    }
    redacted[name] = members
  }
  return redacted as Sections
}

async function pack(report: DiagnosticReport): Promise<Buffer<ArrayBuffer>> {
  const json = Buffer.from(JSON.stringify(report))
  if (json.length > MAX_JSON_BYTES) refuse('诊断信息过大，请重试')
  const bytes = await promisify(gzip)(json)
  return bytes.length > MAX_BYTES ? refuse('诊断压缩包过大，请重试') : bytes
}

async function post(
  bytes: Buffer<ArrayBuffer>,
  context: DiagnosticContext,
  session: OnlineSession,
  signal: AbortSignal,
) {
  const { apiOrigin, fetch } = context
  const isCurrent = () => !signal.aborted
  const answer = await postDiagnosticReport(bytes, {
    apiOrigin,
    session,
    isCurrent,
    limitMs: LIMIT_MS,
    fetch,
  }).catch(() => refuse('上传失败，请重试'))
  const { status, ok, reply } = answer
  if (!ok || !isRecord(reply) || !isText(reply.id) || !reply.id)
    return refuse(REFUSALS[status] ?? `诊断上传失败（${status}），请重试`)
  return { id: reply.id, expiresAt: isText(reply.expires_at) ? reply.expires_at : undefined }
}

async function run(
  description: string,
  context: DiagnosticContext,
  problem: ProblemContext,
  session: OnlineSession,
  { signal, check }: Guard,
): Promise<DiagnosticUploadResult> {
  const { delivery } = context
  const { sections, userWarnings } = await collectReport(description, context, problem, signal)
  const reportId = delivery?.reportId ?? randomUUID()
  const bytes = await pack({
    schema_version: 1,
    report_id: reportId,
    captured_at: new Date().toISOString(),
    description,
    ...(await redactSections(sections, [...context.secrets(), session.token])),
  })
  check()
  if (delivery) {
    await delivery.persist(bytes)
    check()
    return { id: reportId, warnings: userWarnings }
  }
  const receipt = await post(bytes, context, session, signal)
  check()
  return { ...receipt, warnings: userWarnings }
}

/** Collects a report and sends it, or passes it to `context.delivery`. The whole client makes only one at a time. */
export async function uploadDiagnosticReport(
  description: string,
  context: DiagnosticContext,
  problem?: ProblemContext,
): Promise<DiagnosticUploadResult> {
  if (!isText(description) || description.length > MAX_DESCRIPTION) refuse('问题说明最多 2000 字')
  const validated = validateProblemContext(problem)
  if (isUploading) refuse('已有诊断信息正在上传')
  const session = context.session() ?? refuse('请先登录后上传诊断信息')
  isUploading = true
  const guarded = guard(context, session)
  try {
    const work = run(description.trim() ? description : '（无说明）', context, validated, session, guarded)
    return await untilAborted(guarded.signal, work)
  } finally {
    guarded.stop()
    isUploading = false
  }
}
