import type { RoomDetail } from '@vostrala/api/records/rooms'
// Not through `api`: the gate is in the first script, and the whole facade would come with it.
import { joinRoom } from '../../core/api/rooms'
import { accountEpoch, onAccountReset } from '../../core/data'
import { accountSwitched, inTime } from '../../core/request'
import { cachedRef } from '../../core/resources'
import { setActiveRoom } from '../../seat'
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

async function takeSeat(roomId: number, password?: string, staffConfirmed?: true): Promise<RoomDetail> {
  const epoch = accountEpoch.value
  const room = await joinRoom(roomId, password, staffConfirmed)
  if (epoch !== accountEpoch.value) throw accountSwitched()
  rememberRoomPassword(roomId, password)
  setActiveRoom(room)
  return room
}

export const joinRoomWithPassword = (roomId: number, password: string): Promise<RoomDetail> =>
  inTime(takeSeat(roomId, password))

/** Joins the room of the open staff confirmation; throws what the server says. */
export async function confirmStaffJoin(): Promise<void> {
  const prompt = staffConfirmPrompt.value
  if (!prompt) return
  const room = await inTime(takeSeat(prompt.room.id, prompt.password, true))
  storeRoomDetail(room)
  if (staffConfirmPrompt.value === prompt) resolveStaffConfirmPrompt(room)
}
