import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type { OnlineSession, StewardJobOutput, StewardSessionDetail } from '../../../bridge'
import { refuse } from '../../ipc/registry'
import type { Fetch } from '../post-report'
import type { Fields } from '../shapes'
import type { CommandMachine } from './commands/command'
import { createStewardJobs } from './job'
import { createJobUpload } from './job-upload'
import type { OutputStream } from './output-files'
import { createPermission } from './permission'
import { createPump } from './pump'
import { createStewardRequests } from './requests'
import { beginClosing, stopRun, type StewardRun } from './run'

const COLLECTION_LIMIT_MS = 30_000

interface Deps {
  origin: string
  session: () => OnlineSession | null
  deviceId: () => string
  version: string
  platform: NodeJS.Platform
  directory: string
  /** Returns what the steward is told about this machine when a session opens. */
  collect: (signal: AbortSignal) => Promise<Fields>
  action: (kind: string, signal: AbortSignal, owner: number) => Promise<unknown>
  machine: CommandMachine
  fetch: Fetch
}

interface Order {
  owner: number
  login: OnlineSession
  localResult: Fields
  fullAccess: boolean
  conversationId?: number
  /** The value of `epoch` when the page called `start`. */
  epoch: number
}

export type StewardRepairClient = ReturnType<typeof createStewardRepairClient>

const view = ({ detail, fullAccess }: StewardRun): StewardSessionDetail =>
  structuredClone({ ...detail, fullAccess })

/**
 * Lets a page control a session in which the steward repairs this machine. `run.ts` has the session's states, `pump.ts`
 * its work of every second, `job.ts` how a job runs at most once, `commands/` the two ways to run a command.
 */
export function createStewardRepairClient(deps: Deps) {
  const { session, directory } = deps
  let run: StewardRun | null = null
  /** The page whose call of `start` is still running, or null. */
  let startingOwner: number | null = null
  /** Increased when the page closes its session while `start` still opens it. `start` then gives the session up. */
  let epoch = 0

  const isLogin = (login: OnlineSession) => {
    const now = session()
    return now?.id === login.id && now.token === login.token
  }
  /** Returns whether the session has stopped. Stops it first if its login isn't the current one any more. */
  function isOver(asked: StewardRun): boolean {
    if (asked.phase !== 'stopped' && !isLogin(asked.login)) stopRun(asked, '账号或在线会话已变更')
    return asked.phase === 'stopped'
  }
  const requests = createStewardRequests(deps)
  const permission = createPermission(requests)
  const jobs = createStewardJobs({ ...deps, isOver })
  const flush = createJobUpload(requests)
  const pump = createPump({ requests, permission, jobs, flush, isOver, clock: deps.machine.clock })

  function ownRun(owner: number): StewardRun | null {
    if (run && run.owner !== owner) refuse('无权访问该修复会话')
    return run
  }

  function openRun(owner: number): StewardRun | null {
    const own = ownRun(owner)
    return own && !isOver(own) && own.phase === 'open' ? own : null
  }

  async function closeRun(closed: StewardRun) {
    beginClosing(closed)
    try {
      await requests.patch(closed, { close: true })
    } catch {
      // The pump sends the request again.
      return
    }
    if (!closed.job) stopRun(closed)
  }

  /** Called when the user starts a repair in a conversation whose session is still open. */
  async function continueRun(known: StewardRun, localResult: Fields, fullAccess: boolean) {
    if (!fullAccess) return view(known)
    // Read before the request: if the user withdraws the permission during the request, it must stay withdrawn.
    const isGranting = !known.fullAccess
    if (Object.keys(localResult).length > 0) await requests.patch(known, { local_result: localResult })
    const open = openRun(known.owner) ?? refuse('修复会话已结束')
    if (isGranting) await permission.change(open, true)
    return view(open)
  }

  async function openSession(order: Order) {
    const { owner, login, localResult, fullAccess, conversationId } = order
    const context = await deps.collect(AbortSignal.timeout(COLLECTION_LIMIT_MS))
    if (!isLogin(login)) refuse('账号已切换')
    const assertWanted = () => {
      if (order.epoch !== epoch || !isLogin(login)) refuse('修复窗口或在线会话已结束')
    }
    assertWanted()
    const created = await requests.create(login, {
      device_id: deps.deviceId(),
      platform: deps.platform,
      app_version: deps.version,
      full_access: fullAccess,
      conversation_id: conversationId,
      context,
      local_result: localResult,
    })
    const { id, key } = created
    try {
      await mkdir(path.join(directory, id), { recursive: true, mode: 0o700 })
      assertWanted()
    } catch (error) {
      await requests.patch({ login, key, id }, { close: true }).catch(() => {})
      throw error
    }
    run = {
      owner,
      conversationId,
      login,
      key,
      id,
      phase: 'open',
      fullAccess,
      pendingPermission: null,
      permissionSync: Promise.resolve(),
      detail: { session: created.session, events: [], jobs: [], next_cursor: 0, error: '' },
      job: null,
      claimedJobId: null,
      isPolling: false,
    }
    void pump(run)
    return view(run)
  }

  return {
    async start(
      owner: number,
      localResult: Fields,
      fullAccess: boolean,
      conversationId?: number,
    ): Promise<StewardSessionDetail> {
      if (startingOwner !== null) refuse('正在建立 AI 修复会话，请稍候')
      startingOwner = owner
      const opening = epoch
      try {
        const now = session() ?? refuse('请先登录后使用 AI 修复')
        const login = { id: now.id, token: now.token }
        const last = run
        if (last && !isOver(last)) {
          if (last.owner !== owner) refuse('已有其他窗口正在进行 AI 修复')
          const isSame = conversationId !== undefined && last.conversationId === conversationId
          if (isSame && last.phase === 'open') return await continueRun(last, localResult, fullAccess)
          await closeRun(last)
          if (!isOver(last)) refuse('正在结束上一次修复，请稍候')
        }
        return await openSession({ owner, login, localResult, fullAccess, conversationId, epoch: opening })
      } finally {
        startingOwner = null
      }
    },

    /** Returns null if the session belongs to another account than the current one. */
    read(owner: number): StewardSessionDetail | null {
      const own = ownRun(owner)
      if (!own || own.login.token !== session()?.token) return null
      isOver(own)
      return view(own)
    },

    async message(owner: number, text: string) {
      const open = openRun(owner) ?? refuse('修复会话已结束')
      if (text.trim()) await requests.patch(open, { message: text })
    },

    async permission(owner: number, granted: boolean) {
      const open = openRun(owner)
      if (open) await permission.change(open, granted)
      // A session that has ended allows nothing, so there is nothing to withdraw.
      else if (granted) refuse('修复会话已结束')
    },

    async localResult(owner: number, result: Fields) {
      await requests.patch(openRun(owner) ?? refuse('修复会话已结束'), { local_result: result })
    },

    /** Called after a sign-out. Stops the session's job now, without waiting for the platform's next answer. */
    signedOut() {
      if (run) isOver(run)
    },

    async close(owner: number) {
      if (startingOwner === owner) epoch++
      if (run?.owner === owner && !isOver(run)) await closeRun(run)
    },

    async output(
      owner: number,
      jobId: string,
      stream: OutputStream,
      offset: number,
    ): Promise<StewardJobOutput> {
      const own = ownRun(owner)
      const isKnown = own && isLogin(own.login) && own.detail.jobs.some(({ id }) => id === jobId)
      return isKnown ? requests.output(own, jobId, stream, offset) : refuse('执行记录不存在')
    },
  }
}
