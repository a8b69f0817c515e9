import type { OverlayQualityRecord } from '../../../bridge'
import type { OverlayHistorySnapshot } from '../../overlay'
import { untilAborted } from '../../system/until-aborted'
import type { DiagnosticContext } from '../context'
import { isPausedUntil } from '../paused-until'
import type { Fields } from '../shapes'
import type { FeedbackSpool } from './feedback-spool'
import { isQualityAnomalous } from './quality/anomaly'
import { projectHelperSnapshot } from './quality/helper-projection'

const BEFORE_MS = 1_800_000
const AFTER_MS = 60_000
/** How long the entry waits for more data: until the window ends and the helper has answered once more. */
const READY_AFTER_MS = 75_000
const SPACING_MS = 900_000
/** The pause after the spool was full. Without it, each measurement would try again in vain, every two seconds. */
const REFUSED_MS = 60_000
const HELPER_LIMIT_MS = 6000

interface QualityCaptureIdentity {
  account: string
  session: string
  token: string
  room: string | null
  epoch: number | null
  core: string | null
}

interface Deps {
  spool: Pick<FeedbackSpool, 'enqueueEvidence' | 'completeEvidence' | 'resume'>
  context: () => Pick<DiagnosticContext, 'helper'>
  history: (roomId: string) => OverlayHistorySnapshot
  /** The current sign-in, room and run of the core. Compared before each write, so that their data isn't mixed. */
  identity: () => QualityCaptureIdentity | null
}

interface CaptureWindow {
  entryId: string
  owner: QualityCaptureIdentity
  roomId: string
  timer: NodeJS.Timeout
  helperBefore?: Fields
}

const sameAccountSession = (now: QualityCaptureIdentity | null, owner: QualityCaptureIdentity): boolean =>
  now?.account === owner.account && now.session === owner.session && now.token === owner.token
const sameCaptureGeneration = (now: QualityCaptureIdentity | null, owner: QualityCaptureIdentity): boolean =>
  sameAccountSession(now, owner) &&
  now?.room === owner.room &&
  now.epoch === owner.epoch &&
  now.core === owner.core

/**
 * Records evidence when the room's network is bad: the history of the half hour before, the helper's state, and both
 * again a minute later. There is only one such window at a time, and one in 15 minutes for each account.
 */
export function createQualityWindowCapture({ spool, context, history, identity }: Deps) {
  const nextAt = new Map<string, number>()
  let isOpening = false
  let current: CaptureWindow | null = null

  const isSameSession = (owner: QualityCaptureIdentity) => sameAccountSession(identity(), owner)
  const isSameGeneration = (owner: QualityCaptureIdentity) => sameCaptureGeneration(identity(), owner)

  async function helperState(owner: QualityCaptureIdentity): Promise<Fields> {
    const unavailable = (reason: string) => ({ status: 'unavailable', reason })
    if (!isSameGeneration(owner)) return unavailable('generation_changed')
    const deadline = AbortSignal.timeout(HELPER_LIMIT_MS)
    try {
      const snapshot = await untilAborted(deadline, context().helper(deadline))
      return isSameGeneration(owner)
        ? projectHelperSnapshot(snapshot, owner.core)
        : unavailable('generation_changed_during_capture')
    } catch {
      return unavailable(deadline.aborted ? 'deadline' : 'helper_unavailable')
    }
  }

  async function open(owner: QualityCaptureIdentity, record: OverlayQualityRecord) {
    const roomId = record.room_id
    const trigger = {
      status: 'collecting',
      trigger: record,
      before_ms: BEFORE_MS,
      after_ms: AFTER_MS,
      started_at: new Date().toISOString(),
      scope: 'probe_evidence_not_game_packet_loss',
    }
    const entryId = await spool.enqueueEvidence(
      'quality_window',
      roomId,
      trigger,
      history(roomId),
      READY_AFTER_MS,
    )
    nextAt.set(owner.account, Date.now() + (entryId ? SPACING_MS : REFUSED_MS))
    if (!entryId) return
    if (!isSameGeneration(owner)) {
      const end = { status: 'interrupted', reason: 'generation_changed_before_capture' }
      if (isSameSession(owner)) await spool.completeEvidence(entryId, end)
      return
    }
    const timer = setTimeout(() => void close('elapsed'), AFTER_MS).unref()
    const opened: CaptureWindow = { entryId, owner, roomId, timer }
    current = opened
    const helperBefore = await helperState(owner)
    opened.helperBefore = helperBefore
    if (current === opened && isSameSession(owner))
      await spool.completeEvidence(entryId, { helper_before: helperBefore }, undefined, false)
  }

  async function close(reason: string) {
    if (!current) return
    const { entryId, owner, roomId, timer, helperBefore } = current
    current = null
    clearTimeout(timer)
    if (!isSameSession(owner)) return
    const isWhole = isSameGeneration(owner)
    const historyAfter = isWhole ? history(roomId) : undefined
    const helperAfter = isWhole ? await helperState(owner) : { status: 'unavailable', reason }
    if (!isSameSession(owner)) return
    const end = {
      status: isWhole && isSameGeneration(owner) ? 'complete' : 'interrupted',
      reason,
      finished_at: new Date().toISOString(),
      helper_before: helperBefore ?? { status: 'unavailable', reason: 'capture_in_progress' },
      helper_after: helperAfter,
    }
    await spool.completeEvidence(entryId, end, historyAfter)
    await spool.resume()
  }

  return {
    /** Called with each measurement of the room's network. */
    observe(record: OverlayQualityRecord) {
      if (isOpening || current || !(isQualityAnomalous(record.anchor) || isQualityAnomalous(record.node)))
        return
      const owner = identity()
      const isOfNow =
        owner?.room === record.room_id &&
        owner.epoch === record.epoch &&
        owner.core === record.core_attempt_id
      if (!isOfNow) return
      if (isPausedUntil(nextAt.get(owner.account) ?? 0, SPACING_MS)) return
      isOpening = true
      void open(owner, record).finally(() => (isOpening = false))
    },

    stateChanged() {
      if (current && !isSameGeneration(current.owner)) void close('generation_changed')
    },

    /** Ends the window. Its entry stays in the spool and is sent as it is. */
    dispose() {
      clearTimeout(current?.timer)
      current = null
    },
  }
}
