import type { RoomDetail } from '@vostrala/api/records/rooms'
// Imported directly, not through `api`: the gate is part of the first script, which would then contain the whole API
// facade.
import { joinRoom, leaveRoom } from '../../core/api/rooms'
import { accountSignal, onAccountReset } from '../../core/data'
import { accountSwitched } from '../../core/request'
import { cachedRef } from '../../core/resources'
import { refreshMe } from '../../core/session'
import { clearActiveRoom, exitSettled, joinCancelled, setActiveRoom } from '../../seat'
import { resolveStaffConfirmPrompt, staffConfirmPrompt } from './prompts'

/** The last accepted password of each room. */
const passwords = new Map<number, string>()
onAccountReset(() => passwords.clear())

export function rememberRoomPassword(roomId: number, password: string | undefined): void {
  if (password) passwords.set(roomId, password)
}

export const rememberedRoomPassword = (roomId: number): string => passwords.get(roomId) ?? ''

/** Stores the joined room in the cache, so that its page finds the user seated and doesn't join again. */
export function storeRoomDetail(room: RoomDetail): void {
  cachedRef('room-detail', [room.id]).value = room
}

/** The room that the user has chosen last. */
let newest: { roomId: number } | null = null

/** Called when the user goes into the room. A seat from an earlier join that they gave up is then kept. */
export function wantSeat(roomId: number): void {
  newest = { roomId }
}

/** The running joins. A join that is no longer wanted ends when its seat has been given back. */
const joins = new Map<{ roomId: number }, Promise<unknown>>()
onAccountReset(() => joins.clear())

/**
 * Waits until no exit and no join of another room is running. The server allows one seat at a time. A late seat in a
 * room that the user gave up would block the next room, and no page would show it, so they couldn't leave it.
 */
export async function otherSeatsReturned(roomId: number): Promise<void> {
  const others = [...joins].map(([other, join]) => other.roomId !== roomId && join)
  await Promise.allSettled([exitSettled(), ...others])
}

type SeatWishes = [isWanted: () => boolean, password?: string, staffConfirmed?: true]

function takeSeat(roomId: number, ...wishes: SeatWishes): Promise<RoomDetail> {
  const own = (newest = { roomId })
  const join = joinAs(own, ...wishes)
  joins.set(own, join)
  return join.finally(() => joins.delete(own))
}

/**
 * Joins the room. If the user has given up or chosen another room before the server answers, the seat is given back.
 * Otherwise they would sit in the room without knowing it, heard by everybody.
 */
async function joinAs(own: { roomId: number }, ...[isWanted, password, staffConfirmed]: SeatWishes) {
  const { roomId } = own
  const account = accountSignal()
  await otherSeatsReturned(roomId)
  if (account.aborted) throw accountSwitched()
  if (!isWanted()) throw joinCancelled()

  const room = await joinRoom(roomId, password, staffConfirmed)
  if (account.aborted) throw accountSwitched()
  if (isWanted()) {
    rememberRoomPassword(roomId, password)
    setActiveRoom(room)
    return room
  }
  const askedAgain = newest !== own && newest?.roomId === roomId
  if (!askedAgain) await giveBackSeat(roomId)
  throw joinCancelled()
}

async function giveBackSeat(roomId: number): Promise<void> {
  try {
    await leaveRoom(roomId)
    // A pending `/me` may still name the room. This makes the page ignore it.
    clearActiveRoom(roomId)
  } catch {
    // If the server keeps the seat, `/me` names the room. The user can then open it from the title bar and leave it.
    await refreshMe().catch(() => {})
  }
}

export const joinRoomWithPassword = (roomId: number, password: string, isWanted: () => boolean) =>
  takeSeat(roomId, isWanted, password)

/** Joins the room of the open staff confirmation. Throws the server's refusal. */
export async function confirmStaffJoin(): Promise<void> {
  const prompt = staffConfirmPrompt.value
  if (!prompt) return
  const isOpen = () => staffConfirmPrompt.value === prompt
  const room = await takeSeat(prompt.room.id, isOpen, prompt.password, true)
  storeRoomDetail(room)
  resolveStaffConfirmPrompt(room)
}
