import type { RoomDetail } from '@vostrala/api/records/rooms'
import { isAbort } from '@vostrala/obs'
import { computed, ref, shallowRef } from 'vue'
import { isClubStaffConfirmationRequired } from '../../core/api/refusals'
import { isClubStaff, onAccountReset } from '../../core/data'
import { inTime } from '../../core/request'
import { fetchResource } from '../../core/resources'
import { paymentEnded, paymentRunning } from '../../membership'
import { clearCancelledJoin, useActiveRoom } from '../../seat'
import { failureText, noteTask } from '../../ui'
import { joinRoomWithPassword, storeRoomDetail, wantSeat } from './join'
import { membershipGateFromError, membershipPrecheck } from './membership-gate'
import {
  dropOtherRoomsPrompt,
  openMembershipPrompt,
  openPasswordPrompt,
  openStaffConfirmPrompt,
  resolvePasswordPrompt,
  type GateAnswer,
} from './prompts'

/** After this the room's page opens and does the waiting, where the user can see it. */
const ROOM_ANSWER_MS = 5000

/** Why the last room didn't open. */
export const roomGateError = ref('')
onAccountReset(() => (roomGateError.value = ''))

const newestRun = shallowRef<{ roomId: number } | null>(null)
/** The room that the user is on their way into; 0 for none. Its join button shows that. */
export const gatedRoomId = computed(() => newestRun.value?.roomId ?? 0)

/** The user has gone elsewhere: a room that answers now neither asks nor seats them. An open question stays. */
export function abandonRoomEntry(): void {
  newestRun.value = null
}

export const joinFailureText = (error: unknown) => failureText(error, '进入房间失败')

/** The user's way into a room. */
interface Way {
  /** Also after another press for the same room: the seat that comes is the one they want. */
  isWanted: () => boolean
  /**
   * Whether this is still the newest press once they have ended what they began while the server was slow. Before a
   * question that includes words `anywhere`.
   */
  isClear: (anywhere?: boolean) => Promise<boolean>
}

/** Joins at once, and turns a refusal into the question that may lift it. */
async function joinOrAsk(room: RoomDetail, password: string, way: Way): Promise<GateAnswer> {
  try {
    return await joinRoomWithPassword(room.id, password, way.isWanted)
  } catch (error) {
    if (isAbort(error) || !(await way.isClear(true))) return null
    const message = joinFailureText(error)
    if (isClubStaffConfirmationRequired(error)) return openStaffConfirmPrompt(room, message, password)
    const gate = membershipGateFromError(room, error)
    if (gate) return openMembershipPrompt(room, gate, { password })
    if (room.has_password) return openPasswordPrompt(room, password, message)
    roomGateError.value = message
    return null
  }
}

async function decide(roomId: number, password: string, way: Way): Promise<boolean> {
  const loading = fetchResource('room-detail', [roomId], { force: true })
  const room = await inTime(loading, ROOM_ANSWER_MS).catch(() => null)
  // A slow answer for the room clicked first must not replace the question of the one clicked last.
  if (!(await way.isClear())) return false
  // The server sends the notice only to members of the room, so a notice means that the user is one.
  if (!room || room.notice != null || room.status === 'closed') return true

  const gate = membershipPrecheck(room)
  const asksFirst = gate || (room.has_password && !password)
  if (asksFirst && !(await way.isClear(true))) return false
  let answer: GateAnswer
  if (gate) answer = await openMembershipPrompt(room, gate, { password })
  else if (room.has_password)
    answer = await (password ? joinOrAsk(room, password, way) : openPasswordPrompt(room))
  else if (room.event_id || isClubStaff(room.club_id)) answer = await joinOrAsk(room, '', way)
  // Nothing to ask: the room's page joins.
  else return true

  if (answer) {
    storeRoomDetail(answer)
    // A second press, where no password came along, may have asked for it meanwhile.
    resolvePasswordPrompt(answer)
  }
  return answer !== null
}

/** Whether the user may go on to a room's page; first asks for whatever the room needs of them. */
export async function gateRoomEntry(roomId: number, password = ''): Promise<boolean> {
  const { activeRoom } = useActiveRoom()
  // A question about the room they wanted before would open over the one they have.
  if (activeRoom.value) abandonRoomEntry()
  if (activeRoom.value?.id === roomId) wantSeat(roomId)
  if (!Number.isInteger(roomId) || roomId <= 0 || activeRoom.value) return true
  const run = { roomId }
  newestRun.value = run
  try {
    if (paymentRunning.value) {
      // The room would take it away, or lay an offer over it; and what is being bought may be all that the room needs.
      await paymentEnded()
      if (newestRun.value !== run) return false
      if (activeRoom.value) return true
    }
    // Left standing, the mark of the last exit would keep this room from connecting.
    clearCancelledJoin(roomId)
    dropOtherRoomsPrompt(roomId)
    const taskEnded = noteTask()
    const isWanted = () => gatedRoomId.value === roomId
    const isNewest = () => newestRun.value === run
    const isClear = (anywhere?: boolean) => taskEnded(isNewest, anywhere).then(isNewest)
    if (!(await decide(roomId, password, { isWanted, isClear }))) return false
    wantSeat(roomId)
    await isClear()
    return true
  } finally {
    if (newestRun.value === run) newestRun.value = null
  }
}
