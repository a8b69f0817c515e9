import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { OnlineSession } from '../../../bridge'
import { isRecord, isText } from '../../ipc/read'
import type { Fetch } from '../post-report'
import type { Fields } from '../shapes'
import type { OutputStream } from './output-files'
import { invalidReply, readCreated, readDetail, readJobOutput, readPoll } from './replies'

interface Access {
  login: OnlineSession
  key: string
  id: string
}

const CREATION_LIMIT_MS = 120_000
const LIMIT_MS = 15_000

const compress = promisify(gzip)
const encode = encodeURIComponent

/** Thrown if the platform has answered a request with an error. */
export class RefusedRequest extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

function refusalOf(status: number, reply: unknown): RefusedRequest {
  const message = isRecord(reply) && isRecord(reply.error) && reply.error.message
  return new RefusedRequest(status, isText(message) && message ? message : `AI 修复请求失败（${status}）`)
}

export type StewardRequests = ReturnType<typeof createStewardRequests>

/** The requests to the platform about a repair session. */
export function createStewardRequests({ origin, fetch }: { origin: string; fetch: Fetch }) {
  async function send(
    { login, key }: Omit<Access, 'id'>,
    method: string,
    path: string,
    body?: object,
  ): Promise<unknown> {
    // This request contains the machine's logs, so it is compressed and gets more time.
    const isCreation = path === ''
    const text = body && JSON.stringify(body)
    const response = await fetch(`${origin}/api/v1/me/ai-repair-sessions${path}`, {
      method,
      redirect: 'error',
      signal: AbortSignal.timeout(isCreation ? CREATION_LIMIT_MS : LIMIT_MS),
      headers: {
        Authorization: `Bearer ${login.token}`,
        'X-Client-Online': login.id,
        'X-AI-Repair-Key': key,
        'Content-Type': 'application/json',
        ...(isCreation && { 'Content-Encoding': 'gzip' }),
      },
      body: text && isCreation ? new Uint8Array(await compress(text)) : text,
    }).catch((error: unknown) => {
      throw new Error('网络连接失败', { cause: error })
    })
    if (!response.ok) throw refusalOf(response.status, await response.json().catch(() => null))
    if (response.status === 204) return undefined
    // An answer that isn't JSON counts as a failure: a proxy may have sent it, and the platform never got the request.
    return response.json().catch(() => {
      throw invalidReply()
    })
  }

  const inSession = (access: Access, method: string, path: string, body?: object) =>
    send(access, method, `/${encode(access.id)}${path}`, body)

  return {
    create: async (login: OnlineSession, body: object) =>
      readCreated(await send({ login, key: '' }, 'POST', '', body)),

    async patch(access: Access, change: object) {
      await inSession(access, 'PATCH', '', { request_id: randomUUID(), ...change })
    },

    poll: async (access: Access) => readPoll(await inSession(access, 'POST', '/poll')),

    read: async (access: Access, after: number) =>
      readDetail(await inSession(access, 'GET', `?after=${after}`), after),

    /** Sends a part of a job's output, or its final state. */
    async update(access: Access, jobId: string, update: Fields) {
      await inSession(access, 'POST', `/jobs/${encode(jobId)}/updates`, update)
    },

    output: async (access: Access, jobId: string, stream: OutputStream, offset: number) =>
      readJobOutput(
        await inSession(access, 'GET', `/jobs/${encode(jobId)}/output?stream=${stream}&offset=${offset}`),
      ),
  }
}
