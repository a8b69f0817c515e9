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

/** The room's page finds the user seated and doesn't join a second time. */
export function storeRoomDetail(room: RoomDetail): void {
  cachedRef('room-detail', [room.id]).value = room
}

/** The room that the user has turned to last. */
let newest: { roomId: number } | null = null

/** The user goes into the room: a seat there from a join that they gave up before is wanted after all. */
export function wantSeat(roomId: number): void {
  newest = { roomId }
}

/** The joins under way, each up to where a seat that nobody wants is given back. */
const joins = new Map<{ roomId: number }, Promise<unknown>>()
onAccountReset(() => joins.clear())

/**
 * Nobody sits in two rooms: while the seat of a room that the user gave up may still come, the server would refuse them
 * the next one, and they couldn't even leave the first.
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
 * The user may give up the question, or turn to another room, before the server has answered. A seat that comes after
 * that is given back: they would sit there without knowing it, heard by everybody.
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
    // A `/me` on its way may still name the room.
    clearActiveRoom(roomId)
  } catch {
    // Where the server keeps the seat, the title bar leads into the room, and from there out of it.
    await refreshMe().catch(() => {})
  }
}

export const joinRoomWithPassword = (roomId: number, password: string, isWanted: () => boolean) =>
  takeSeat(roomId, isWanted, password)

/** Joins the room of the open staff confirmation; throws what the server says. */
export async function confirmStaffJoin(): Promise<void> {
  const prompt = staffConfirmPrompt.value
  if (!prompt) return
  const isOpen = () => staffConfirmPrompt.value === prompt
  const room = await takeSeat(prompt.room.id, isOpen, prompt.password, true)
  storeRoomDetail(room)
  resolveStaffConfirmPrompt(room)
}
