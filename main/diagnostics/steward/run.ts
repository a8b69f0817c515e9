import type { OnlineSession, StewardJob, StewardSessionDetail } from '../../../bridge'
import type { RepairCommandHandle, RepairCommandState } from './commands/command-handle'
import type { StewardJobReceipt } from './receipt'

/*
 * One session in which the steward works on this machine. The client keeps the last session. A new one can only start
 * when the last one has stopped.
 *
 *   phase     in this phase                                      the phase ends when
 *   open      jobs are taken, run and reported                   the page closes the session or is gone, or the
 *                                                                platform closes it or refuses all requests → closing
 *   closing   no job starts; the last job is stopped, and        no job is left, or the platform refuses all requests
 *             the rest of its output is sent                                                               → stopped
 *   stopped   the page can still read what happened              another session takes its place
 *   any       –                                                  the login isn't the current one any more  → stopped
 */
export interface StewardRun {
  /** The id of the page that has started the session. */
  owner: number
  conversationId?: number
  login: OnlineSession
  /** Shows the platform that a request comes from the client that opened the session. */
  key: string
  id: string
  phase: 'open' | 'closing' | 'stopped'
  /** Whether the user allows the steward to change this machine. */
  fullAccess: boolean
  /** The last change of `fullAccess` that the platform hasn't received yet. */
  pendingPermission: PermissionChange | null
  /** Settles when the last request with such a change has ended. */
  permissionSync: Promise<void>
  detail: Omit<StewardSessionDetail, 'fullAccess'>
  job: StewardJobSlot | null
  /** The last job that the platform has assigned to this run. It has to wait until the job before it is reported. */
  claimedJobId: string | null
  /** True from the start of a poll until its answer has arrived. Stays true if the answer gets lost. */
  isPolling: boolean
}

/** A change of `fullAccess`. Its id stays the same however often it is sent. */
interface PermissionChange {
  request_id: string
  full_access: boolean
}

/** The current job, from when it is taken until the platform knows how it ended. */
export interface StewardJobSlot {
  job: StewardJob
  folder: string
  receipt: StewardJobReceipt
  controller: AbortController
  /** Only set for a command that has been started. */
  handle?: RepairCommandHandle
  /** The last state that the handle has returned. */
  lastState?: RepairCommandState
}

/** These actions change the machine, and only run while the user allows it. */
const PRIVILEGED_ACTIONS = ['shell', 'repair_service', 'reconnect']

/** Returns why the job may neither start nor go on, or null if it may. */
export function objectionTo({ phase, fullAccess }: StewardRun, { action }: StewardJob): string | null {
  if (phase !== 'open') return '修复会话已结束'
  if (fullAccess || !PRIVILEGED_ACTIONS.includes(action)) return null
  return action === 'shell' ? '完全访问权限未开启' : '需要用户授权后才能执行此操作'
}

/** Stops the current job. Called again on each pass, because the helper may not have been reachable before. */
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
