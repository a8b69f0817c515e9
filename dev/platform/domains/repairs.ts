import { randomUUID } from 'node:crypto'
import type { Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { User } from '../world/people'

type Fields = Record<string, unknown>

interface Job {
  id: string
  action: string
  args: Fields
  state: string
  result?: unknown
  stdout: Buffer
  stderr: Buffer
}

interface Session {
  id: string
  key: string
  userId: number
  deviceId: string
  status: 'active' | 'closed'
  conversation_id: number | null
  full_access: boolean
  /** What the client has reported about its machine. */
  context: unknown
  events: ({ id: number; kind: string } & Fields)[]
  jobs: Job[]
  requests: Set<string>
}

const FINAL = ['succeeded', 'failed', 'cancelled', 'unknown']

/** Repair sessions, in which the steward runs jobs on the member's machine. */
export function createRepairs(world: World, api: Routes) {
  const sessions = new Map<string, Session>()
  const base = '/me/ai-repair-sessions'

  function find(call: Call, user: User): Session {
    const session = sessions.get(call.param('id'))
    if (!session || session.userId !== user.id) refuse(404, 'repair_session_not_found', '修复会话不存在')
    if (call.header('x-ai-repair-key') !== session.key) refuse(403, 'repair_key_wrong', '无权访问该修复会话')
    return session
  }

  const note = (session: Session, kind: string, fields: Fields) =>
    session.events.push({ id: session.events.length + 1, kind, ...fields })
  const jobView = ({ id, action, args, state, result }: Job) => ({ id, action, args, state, result })
  const sessionView = ({ id, status, conversation_id, full_access }: Session) => ({
    id,
    status,
    conversation_id,
    full_access,
  })

  /** Returns the old session of a client that was killed and has started again. Its running jobs are queued again. */
  function comeBack(deviceId: string, userId: number, conversationId: number | null): Session | undefined {
    const session = [...sessions.values()].find(
      (known) =>
        known.status === 'active' &&
        known.userId === userId &&
        known.deviceId === deviceId &&
        known.conversation_id === conversationId,
    )
    for (const job of session?.jobs ?? []) if (job.state === 'running') job.state = 'queued'
    return session
  }

  function queue(session: Session, action: string, args: Fields = {}): string {
    // The id has a space and a `#`, because clients must not assume that an id fits into an address unescaped.
    const job = { id: `job #${world.nextId()}`, action, args, state: 'queued' }
    session.jobs.push({ ...job, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) })
    return job.id
  }

  /** On a `lively` platform, the steward inspects the machine as soon as it has full access. */
  function lookAround(session: Session) {
    if (!world.settings.lively || !session.full_access || session.jobs.length > 0) return
    queue(session, 'inspect')
    queue(session, 'network_test')
    queue(session, 'shell', { command: 'hostname' })
  }

  api.signedIn(`POST ${base}`, (call, user) => {
    const { context, local_result: localResult } = call.body
    if (call.header('content-encoding') !== 'gzip' || !(Object(context) as Fields).host)
      refuse(400, 'repair_context_invalid', '本机信息不完整')
    const deviceId = call.text('device_id')
    const conversation_id = call.number('conversation_id')
    const session: Session = comeBack(deviceId, user.id, conversation_id) ?? {
      id: randomUUID(),
      key: '',
      userId: user.id,
      deviceId,
      status: 'active',
      conversation_id,
      full_access: false,
      context,
      events: [],
      jobs: [],
      requests: new Set(),
    }
    Object.assign(session, { key: randomUUID(), full_access: call.flag('full_access'), context })
    note(session, 'local_result', { result: localResult })
    sessions.set(session.id, session)
    lookAround(session)
    return { session: sessionView(session), client_key: session.key }
  })

  api.signedIn(`PATCH ${base}/{id}`, (call, user) => {
    const session = find(call, user)
    const requestId = call.text('request_id') || refuse(400, 'request_id_missing', '请求缺少编号')
    // The client has sent this request again because the answer got lost.
    if (session.requests.has(requestId)) return {}
    session.requests.add(requestId)
    if (call.flag('close')) session.status = 'closed'
    if ('full_access' in call.body) session.full_access = call.flag('full_access')
    lookAround(session)
    if (call.text('message')) note(session, 'message', { text: call.text('message') })
    if ('local_result' in call.body) note(session, 'local_result', { result: call.body.local_result })
    return {}
  })

  api.signedIn(`POST ${base}/{id}/poll`, (call, user) => {
    const session = find(call, user)
    const open = session.jobs.filter((job) => !FINAL.includes(job.state))
    const next = open[0]
    const claimed = next?.state === 'queued' ? next : undefined
    if (claimed) claimed.state = 'running'
    return { closed: session.status === 'closed', jobs: open.map(jobView), claimed_job_id: claimed?.id }
  })

  api.signedIn(`GET ${base}/{id}`, (call, user) => {
    const session = find(call, user)
    const after = Number(call.query.get('after')) || 0
    return {
      session: sessionView(session),
      events: session.events.filter((event) => event.id > after),
      jobs: session.jobs.map(jobView),
      next_cursor: session.events.length,
    }
  })

  const jobOf = (call: Call, user: User) =>
    find(call, user).jobs.find((job) => job.id === call.param('jobId')) ??
    refuse(404, 'repair_job_not_found', '执行记录不存在')
  const streamOf = (name: string | null) => (name === 'stderr' ? 'stderr' : 'stdout')

  /** Adds output to a job. There must be no gap, and bytes that are sent again must be the same as before. */
  function append(job: Job, name: 'stdout' | 'stderr', offset: number | null, bytes: Buffer) {
    const known = job[name]
    const again = offset === null ? null : known.subarray(offset, offset + bytes.length)
    if (offset === null || offset > known.length || !again?.equals(bytes.subarray(0, again.length)))
      return refuse(409, 'repair_offset_wrong', '输出位置不连续')
    job[name] = Buffer.concat([known, bytes.subarray(again.length)])
  }

  api.signedIn(`POST ${base}/{id}/jobs/{jobId}/updates`, (call, user) => {
    const job = jobOf(call, user)
    if (FINAL.includes(job.state) && call.text('state') !== job.state)
      refuse(409, 'repair_job_ended', '执行记录已经结束')
    if (call.text('stream')) {
      const bytes = Buffer.from(call.text('data'), 'base64')
      append(job, streamOf(call.text('stream')), call.number('offset'), bytes)
      return {}
    }
    if (!FINAL.includes(call.text('state'))) refuse(400, 'repair_state_invalid', '执行状态无效')
    Object.assign(job, { state: call.text('state'), result: call.body.result })
    return {}
  })

  api.signedIn(`GET ${base}/{id}/jobs/{jobId}/output`, (call, user) => {
    const job = jobOf(call, user)
    const bytes = job[streamOf(call.query.get('stream'))]
    const offset = Number(call.query.get('offset')) || 0
    const chunk = bytes.subarray(offset, offset + 65_536)
    const next_offset = offset + chunk.length
    const eof = FINAL.includes(job.state) && next_offset >= bytes.length
    return { data: chunk.toString('base64'), next_offset, eof }
  })

  function sessionOf(id: string): Session {
    const session = sessions.get(id)
    if (!session) throw new Error(`no repair session ${id}`)
    return session
  }
  function orderedJob(sessionId: string, jobId: string): Job {
    const job = sessionOf(sessionId).jobs.find(({ id }) => id === jobId)
    if (!job) throw new Error(`no job ${jobId}`)
    return job
  }

  return {
    /** All repair sessions, the oldest first. */
    sessions: () =>
      [...sessions.values()].map((session) => ({
        ...sessionView(session),
        context: session.context,
        events: session.events,
      })),
    /** Adds a job by the steward, even if the user hasn't allowed it. Returns its id. */
    order: (sessionId: string, action: string, args?: Fields) => queue(sessionOf(sessionId), action, args),
    cancel(sessionId: string, jobId: string) {
      const job = orderedJob(sessionId, jobId)
      if (!FINAL.includes(job.state)) job.state = job.state === 'queued' ? 'cancelled' : 'cancel_requested'
    },
    /** Returns the state and result of a job, and the output that has arrived so far. */
    job(sessionId: string, jobId: string) {
      const { state, result, stdout, stderr } = orderedJob(sessionId, jobId)
      return { state, result: result as Fields | undefined, stdout: String(stdout), stderr: String(stderr) }
    },
    close: (sessionId: string) => void (sessionOf(sessionId).status = 'closed'),
  }
}

export type Repairs = ReturnType<typeof createRepairs>
