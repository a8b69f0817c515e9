import type { OverlayTrace } from '../../../../bridge'
import { isRecord } from '../../../ipc/read'
import type { RoomNetwork } from '../../../overlay'
import type { FeedbackSpool } from '../feedback-spool'

/** Queues the report of a game's crash, with the history of its room's network. */
export function onGameCrashTrace(
  { roomId, kind, at, data }: OverlayTrace,
  roomOverlay: Pick<RoomNetwork, 'current' | 'diagnosticHistory'>,
  spool: Pick<FeedbackSpool, 'enqueueEvidence' | 'resume'>,
) {
  const hasEvidence = isRecord(data.crash_evidence) && data.crash_evidence.status === 'present'
  if (kind !== 'game.exited' || !(data.crash || hasEvidence)) return
  const now = roomOverlay.current()
  // The user may be in another room by now. Its data would be misleading, so it is left out.
  const state = now.roomId === roomId ? now : null
  const evidence = {
    ...data,
    at,
    room_id: roomId,
    epoch: state?.epoch ?? null,
    core_attempt_id: state?.qualityContext?.core_attempt_id ?? null,
    helper_snapshot_scope: 'exit_observation_time',
  }
  const history = roomOverlay.diagnosticHistory(roomId)
  void spool.enqueueEvidence('game_crash', roomId, evidence, history).then(() => spool.resume())
}
