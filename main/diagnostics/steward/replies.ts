import type { StewardJob, StewardJobOutput, StewardSessionDetail } from '../../../bridge'
import { isRecord, isText } from '../../ipc/read'
import type { Fields } from '../shapes'

export const invalidReply = () => new Error('AI 修复服务的回复无效')

function recordOf(reply: unknown): Fields {
  if (!isRecord(reply)) throw invalidReply()
  return reply
}

/** The ids of sessions and jobs are used as folder names and in addresses, where dots would lead elsewhere. */
const isFolderName = (id: unknown): id is string => isText(id) && !/^\.{0,2}$|[/\\]/.test(id)

/** Leaves out jobs that aren't valid or can't be stored here, so they never run. */
const readJobs = (value: unknown): StewardJob[] =>
  (Array.isArray(value) ? value : []).filter(isRecord).flatMap((job) => {
    const { id, action, state, args } = job
    if (!isFolderName(id) || !isText(action) || !isText(state)) return []
    return [{ ...job, id, action, state, args: isRecord(args) ? args : {} } as StewardJob]
  })

export function readCreated(reply: unknown) {
  const { session, client_key: key } = recordOf(reply)
  if (!isRecord(session) || !isFolderName(session.id) || !isText(key)) throw invalidReply()
  return { id: session.id, key, session: session as StewardSessionDetail['session'] }
}

export function readPoll(reply: unknown) {
  const { closed, jobs, claimed_job_id: claimed } = recordOf(reply)
  return { isClosed: closed === true, jobs: readJobs(jobs), claimedJobId: isText(claimed) ? claimed : null }
}

export function readDetail(
  reply: unknown,
  after: number,
): Omit<StewardSessionDetail, 'error' | 'fullAccess'> {
  const fields = recordOf(reply)
  const { session, events, jobs, next_cursor: cursor } = fields
  if (!isRecord(session)) throw invalidReply()
  return {
    ...fields,
    session: session as StewardSessionDetail['session'],
    events: Array.isArray(events) ? events.filter(isRecord) : [],
    jobs: readJobs(jobs),
    next_cursor: Number.isSafeInteger(cursor) ? (cursor as number) : after,
  }
}

export function readJobOutput(reply: unknown): StewardJobOutput {
  const { data, next_offset: next, eof } = recordOf(reply)
  if (!isText(data) || !Number.isSafeInteger(next)) throw invalidReply()
  return { data, next_offset: next as number, eof: eof === true }
}
