import { randomUUID } from 'node:crypto'
import type { Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { User } from '../world/people'

interface Job {
  id: string
  action: string
  args: Record<string, unknown>
  state: string
  result?: unknown
  output: { stdout: Buffer[]; stderr: Buffer[] }
}

interface Session {
  id: string
  key: string
  userId: number
  status: 'active' | 'closed'
  conversation_id: number | null
  full_access: boolean
  events: { id: number; kind: string; [field: string]: unknown }[]
  jobs: Job[]
}

const FINAL = ['succeeded', 'failed', 'cancelled', 'unknown']

/** Sessions in which the steward has jobs done on the member's machine. */
export function createRepairs(world: World, api: Routes) {
  const sessions = new Map<string, Session>()
  const base = '/me/ai-repair-sessions'

  function find(call: Call, user: User): Session {
    const session = sessions.get(call.param('id'))
    if (!session || session.userId !== user.id) refuse(404, 'repair_session_not_found', '修复会话不存在')
    if (call.header('x-ai-repair-key') !== session.key) refuse(403, 'repair_key_wrong', '无权访问该修复会话')
    return session
  }

  const note = (session: Session, kind: string, fields: Record<string, unknown>) =>
    session.events.push({ id: session.events.length + 1, kind, ...fields })
  const jobView = ({ id, action, args, state, result }: Job) => ({ id, action, args, state, result })
  const sessionView = ({ id, status, conversation_id, full_access }: Session) => ({
    id,
    status,
    conversation_id,
    full_access,
  })

  api.signedIn(`POST ${base}`, (call, user) => {
    const session: Session = {
      id: randomUUID(),
      key: randomUUID(),
      userId: user.id,
      status: 'active',
      conversation_id: call.number('conversation_id'),
      full_access: call.flag('full_access'),
      events: [],
      jobs: [],
    }
    sessions.set(session.id, session)
    return { session: sessionView(session), client_key: session.key }
  })

  api.signedIn(`PATCH ${base}/{id}`, (call, user) => {
    const session = find(call, user)
    if (call.flag('close')) session.status = 'closed'
    if ('full_access' in call.body) session.full_access = call.flag('full_access')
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
  const streamOf = (job: Job, name: string | null) => job.output[name === 'stderr' ? 'stderr' : 'stdout']

  api.signedIn(`POST ${base}/{id}/jobs/{jobId}/updates`, (call, user) => {
    const job = jobOf(call, user)
    if (call.text('stream')) {
      const stream = streamOf(job, call.text('stream'))
      const size = Buffer.concat(stream).length
      // A chunk that was acknowledged but whose answer got lost comes again.
      if (call.number('offset') === size) stream.push(Buffer.from(call.text('data'), 'base64'))
    } else {
      Object.assign(job, { state: call.text('state'), result: call.body.result })
    }
    return {}
  })

  api.signedIn(`GET ${base}/{id}/jobs/{jobId}/output`, (call, user) => {
    const job = jobOf(call, user)
    const bytes = Buffer.concat(streamOf(job, call.query.get('stream')))
    const offset = Number(call.query.get('offset')) || 0
    const chunk = bytes.subarray(offset, offset + 65_536)
    const next_offset = offset + chunk.length
    const eof = FINAL.includes(job.state) && next_offset >= bytes.length
    return { data: chunk.toString('base64'), next_offset, eof }
  })

  return {
    sessions: () => [...sessions.values()].map(sessionView),
    /** The steward orders a job; answers its id. */
    order(sessionId: string, action: string, args: Record<string, unknown> = {}): string {
      const session = sessions.get(sessionId)
      if (!session) throw new Error(`no repair session ${sessionId}`)
      const job = {
        id: `job-${world.nextId()}`,
        action,
        args,
        state: 'queued',
        output: { stdout: [], stderr: [] },
      }
      session.jobs.push(job)
      return job.id
    },
    close: (sessionId: string) => void Object.assign(sessions.get(sessionId) ?? {}, { status: 'closed' }),
  }
}

export type Repairs = ReturnType<typeof createRepairs>
