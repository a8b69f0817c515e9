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

/** If the room doesn't load within this time, its page opens and waits visibly. */
const ROOM_ANSWER_MS = 5000

/** The reason why the last room didn't open. */
export const roomGateError = ref('')
onAccountReset(() => (roomGateError.value = ''))

const newestRun = shallowRef<{ roomId: number } | null>(null)
/** The room that the user is entering, or 0. Its join button shows this. */
export const gatedRoomId = computed(() => newestRun.value?.roomId ?? 0)

/** Cancels the running entry: it opens no further question and gives back a late seat. An open question stays open. */
export function abandonRoomEntry(): void {
  newestRun.value = null
}

export const joinFailureText = (error: unknown) => failureText(error, '进入房间失败')

/** Tells a running entry whether the user still wants it. */
interface Way {
  /** Whether the user still wants this room. True after a second click on it too, because both want the same seat. */
  isWanted: () => boolean
  /**
   * Waits until the user has finished what they began while the server was slow. With `anywhere`, this includes writing
   * in the chat, which a question would interrupt. Returns false if the user has clicked a room again or given up.
   */
  isClear: (anywhere?: boolean) => Promise<boolean>
}

/** Joins immediately. If the server refuses, asks the user the question that may help, such as for the password. */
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
  // Only the last click may ask a question. A slow answer for an earlier room must not replace it.
  if (!(await way.isClear())) return false
  // Only members get a room's notice. They have a seat already, so they are asked nothing.
  if (!room || room.notice != null || room.status === 'closed') return true

  const gate = membershipPrecheck(room)
  const asksFirst = gate || (room.has_password && !password)
  if (asksFirst && !(await way.isClear(true))) return false
  let answer: GateAnswer
  if (gate) answer = await openMembershipPrompt(room, gate, { password })
  else if (room.has_password)
    answer = await (password ? joinOrAsk(room, password, way) : openPasswordPrompt(room))
  else if (room.event_id || isClubStaff(room.club_id)) answer = await joinOrAsk(room, '', way)
  // There is nothing to ask. The room's page joins.
  else return true

  if (answer) {
    storeRoomDetail(answer)
    // A second click without a password may have opened the password question meanwhile. This closes it.
    resolvePasswordPrompt(answer)
  }
  return answer !== null
}

/** Asks the user what the room needs of them, such as a password. Returns whether the room's page may open. */
export async function gateRoomEntry(roomId: number, password = ''): Promise<boolean> {
  const { activeRoom } = useActiveRoom()
  // If the user already has a room, no entry into another room may continue: its question would open over the page.
  if (activeRoom.value) abandonRoomEntry()
  if (activeRoom.value?.id === roomId) wantSeat(roomId)
  if (!Number.isInteger(roomId) || roomId <= 0 || activeRoom.value) return true
  const run = { roomId }
  newestRun.value = run
  try {
    if (paymentRunning.value) {
      // The entry waits: the room's page would cover or end the payment, which may be for this room's membership.
      await paymentEnded()
      if (newestRun.value !== run) return false
      if (activeRoom.value) return true
    }
    // If the user has left this room before, `cancelledJoinRoomId` would prevent its page from connecting.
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
