import type { ActiveRoom } from '@vostrala/api/records/session'
import type { Push } from '@vostrala/ws-protocol'
import { computed } from 'vue'
import { accountSignal, accountState, refreshRoomDetail, useAccount } from '../core/data'
import { refreshMe } from '../core/session'
import { exitingRoom } from './join-attempt'

const activeRoom = computed(() => useAccount().currentActiveRoom)

/** The one room that the user is in. */
export const useActiveRoom = () => ({ activeRoom })

/** The room that this client has entered last. A seat that only `/me` names may be another device's. */
const enteredRoomId = accountState<number | null>(() => null)

/** The user sits in their room at this machine, so its network belongs here. */
export const isSeatedHere = computed(
  () => activeRoom.value !== null && activeRoom.value.id === enteredRoomId.value,
)

export const noteSeatHere = (roomId: number): void => void (enteredRoomId.value = roomId)

export function setActiveRoom({ id, title }: ActiveRoom): void {
  noteSeatHere(id)
  useAccount().seatChanges += 1
  useAccount().currentActiveRoom = { id, title }
}

/** With a room id, only that room is cleared: the user may be in another one by now. */
export function clearActiveRoom(roomId?: number): void {
  // Also when there is nothing to clear: a `/me` on its way may name the room of a cancelled entry.
  useAccount().seatChanges += 1
  if (roomId !== undefined && activeRoom.value?.id !== roomId) return
  useAccount().currentActiveRoom = null
  enteredRoomId.value = null
}

interface LostSeat {
  roomId: number
  /** Where a push has told that the room is closed: why, or nothing. */
  closedReason?: string
}

/** The seat that the user has lost last without giving it up here. */
export const lostSeat = accountState<LostSeat | null>(() => null)

export function noteLostSeat(loss: LostSeat): void {
  enteredRoomId.value = null
  // What the user does themselves may come back as a push before its own answer.
  if (!exitingRoom.value) lostSeat.value = loss
}

export const canEnterRoom = (roomId: number): boolean =>
  activeRoom.value === null || activeRoom.value.id === roomId

let revoked: ((roomId: number) => void) | null = null

/** Told when the server takes the user's seat away. One listener: a later one replaces it. */
export function onActiveRoomRevoked(callback: (roomId: number) => void): () => void {
  revoked = callback
  return () => {
    if (revoked === callback) revoked = null
  }
}

export function applyActiveRoomPush(push: Push<'push.net.revoked' | 'push.room.state'>): void {
  const roomId = Number(push.room_id)
  // The cached room still shows the user seated, and its page would ask for a lease instead of joining.
  if (push.type === 'push.net.revoked') void refreshRoomDetail(roomId)
  if (activeRoom.value?.id !== roomId) return
  if (push.type === 'push.net.revoked' || push.status === 'closed') {
    const closedReason = push.type === 'push.room.state' ? String(push.closed_reason ?? '') : undefined
    noteLostSeat({ roomId, closedReason })
    clearActiveRoom()
    revoked?.(roomId)
  } else if (typeof push.title === 'string') {
    useAccount().seatChanges += 1
    useAccount().currentActiveRoom = { id: roomId, title: push.title }
  }
}

/** Whether a reply says that the room, or the user's seat in it, is gone. */
export const isRoomGoneError = (error: unknown): boolean =>
  [403, 404, 409].includes((error as { status?: number } | null)?.status ?? 0)

/** Asks the server after an error that says the room may be gone. */
export async function refreshActiveRoom(roomId: number): Promise<void> {
  if (activeRoom.value?.id !== roomId) return
  const account = accountSignal()
  try {
    await refreshMe()
  } catch {
    return
  }
  if (account.aborted || activeRoom.value?.id === roomId) return
  void refreshRoomDetail(roomId)
  revoked?.(roomId)
}
