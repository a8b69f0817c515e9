import type { OnlineSession, StewardSessionDetail } from '../../../bridge'
import type { StewardJobSlot } from './job'
import type { PermissionChange } from './permission'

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
  detail: Omit<StewardSessionDetail, 'fullAccess'>
  job: StewardJobSlot | null
  pendingPermission: PermissionChange | null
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
