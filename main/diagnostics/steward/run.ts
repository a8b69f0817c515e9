import type { OnlineSession, StewardJob, StewardSessionDetail } from '../../../bridge'
import type { RepairCommandHandle, RepairCommandState } from './commands/command-handle'
import type { StewardJobReceipt } from './receipt'

/*
 * One session in which the steward works on this machine. The client holds the last one; only one at a time isn't
 * stopped.
 *
 *   phase     meanwhile                                          leaves it when
 *   open      jobs are taken, run and reported                   the page closes it or is gone, or the platform has
 *                                                                closed it or refuses whatever is sent     → closing
 *   closing   nothing starts; the last job is stopped, and       no job is left, or the platform refuses whatever is
 *             what it printed still goes out                     sent                                      → stopped
 *   stopped   the page may still read what happened              another session takes its place
 *   any       –                                                  its login is no longer the current one    → stopped
 */
export interface StewardRun {
  /** The page that started it. */
  owner: number
  conversationId?: number
  login: OnlineSession
  /** Shows the platform that a request comes from the client that opened the session. */
  key: string
  id: string
  phase: 'open' | 'closing' | 'stopped'
  /** The member lets the steward change things on this machine. */
  fullAccess: boolean
  /** What the platform hasn't been told of that yet. */
  pendingPermission: PermissionChange | null
  /** The last of the requests that tell it. */
  permissionSync: Promise<void>
  detail: Omit<StewardSessionDetail, 'fullAccess'>
  job: StewardJobSlot | null
  /** What the platform gave to this run last. It may have to wait until the platform knows how the one before ended. */
  claimedJobId: string | null
  /** From a poll's start until its answer is there. */
  isPolling: boolean
}

/** Keeps its id until the platform has taken it, however often it is sent. */
interface PermissionChange {
  request_id: string
  full_access: boolean
}

/** The job that is being done, from when it is taken until the platform knows how it ended. */
export interface StewardJobSlot {
  job: StewardJob
  folder: string
  receipt: StewardJobReceipt
  controller: AbortController
  /** Of a command, from its start on. */
  handle?: RepairCommandHandle
  /** What the handle said last. */
  lastState?: RepairCommandState
}

/** These change the machine, and run only while the member allows it. */
const PRIVILEGED_ACTIONS = ['shell', 'repair_service', 'reconnect']

/** Why the job may neither start nor go on; null when it may. */
export function objectionTo({ phase, fullAccess }: StewardRun, { action }: StewardJob): string | null {
  if (phase !== 'open') return '修复会话已结束'
  if (fullAccess || !PRIVILEGED_ACTIONS.includes(action)) return null
  return action === 'shell' ? '完全访问权限未开启' : '需要用户授权后才能执行此操作'
}

/** Asked again on every pass while it holds: the helper may have been out of reach the first time. */
export function stopJob({ job }: StewardRun) {
  job?.controller.abort(new Error('操作已停止'))
  job?.handle?.cancel().catch(() => {})
}

export function beginClosing(run: StewardRun) {
  run.phase = 'closing'
  run.fullAccess = false
  run.pendingPermission = null
  stopJob(run)
}

export function stopRun(run: StewardRun, error = '') {
  run.phase = 'stopped'
  run.fullAccess = false
  run.detail.error = error
  stopJob(run)
}
