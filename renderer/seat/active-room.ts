import type { ActiveRoom } from '@vostrala/api/records/session'
import type { Push } from '@vostrala/ws-protocol'
import { computed } from 'vue'
import { accountSignal, accountState, refreshRoomDetail, useAccount } from '../core/data'
import { refreshMe } from '../core/session'
import { exitingRoom } from './join-attempt'

const activeRoom = computed(() => useAccount().currentActiveRoom)

/** Returns the room that the user is in. There is at most one. */
export const useActiveRoom = () => ({ activeRoom })

/** The last room that this client has entered. If only `/me` names a room, the user may be in it on another device. */
const enteredRoomId = accountState<number | null>(() => null)

/** Whether the user is in their room on this machine. Only then does the room's network belong here. */
export const isSeatedHere = computed(
  () => activeRoom.value !== null && activeRoom.value.id === enteredRoomId.value,
)

export const noteSeatHere = (roomId: number): void => void (enteredRoomId.value = roomId)

export function setActiveRoom({ id, title }: ActiveRoom): void {
  noteSeatHere(id)
  useAccount().seatChanges += 1
  useAccount().currentActiveRoom = { id, title }
}

/** Forgets the user's room. With a `roomId`, only if it is that room: the user may be in another one by now. */
export function clearActiveRoom(roomId?: number): void {
  // Makes a pending `/me` outdated, even if there is no room to clear: it may name the room of a cancelled entry.
  useAccount().seatChanges += 1
  if (roomId !== undefined && activeRoom.value?.id !== roomId) return
  useAccount().currentActiveRoom = null
  enteredRoomId.value = null
}

interface LostSeat {
  roomId: number
  /** Set if a push has said that the room is closed: the reason, or an empty text. */
  closedReason?: string
}

/** The last seat that the user has lost without leaving the room on this machine. */
export const lostSeat = accountState<LostSeat | null>(() => null)

export function noteLostSeat(loss: LostSeat): void {
  enteredRoomId.value = null
  // The user's own exit isn't a loss. A push about it may arrive before the answer to their request.
  if (!exitingRoom.value) lostSeat.value = loss
}

export const canEnterRoom = (roomId: number): boolean =>
  activeRoom.value === null || activeRoom.value.id === roomId

let revoked: ((roomId: number) => void) | null = null

/** Calls `callback` when the server takes the user's seat away. There is one listener: a later one replaces it. */
export function onActiveRoomRevoked(callback: (roomId: number) => void): () => void {
  revoked = callback
  return () => {
    if (revoked === callback) revoked = null
  }
}

export function applyActiveRoomPush(push: Push<'push.net.revoked' | 'push.room.state'>): void {
  const roomId = Number(push.room_id)
  // The cached room still lists the user. Without a refresh, its page would ask for a lease instead of joining again.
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

/** Called after an error that says the room may be gone. Asks the server, and calls `revoked` if the seat is lost. */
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
