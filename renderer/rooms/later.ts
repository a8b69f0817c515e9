import type { RoomDetail, RoomMember } from '@vostrala/api/records/rooms'
import { reactive, readonly, ref, shallowRef } from 'vue'
import type { Router } from 'vue-router'
import { registerPushReceivers } from '../app/push'

// Seams: what the frame asks of rooms. Nobody joins one yet, so there is nothing to ask, renew or trace.

interface GatePrompt {
  room: Pick<RoomDetail, 'id' | 'title'>
}
interface StaffConfirmPrompt extends GatePrompt {
  /** Shown after the question. */
  message: string
}

/** What the user is asked before a room opens; at most one of them at a time. */
export const passwordPrompt = shallowRef<GatePrompt | null>(null)
export const membershipPrompt = shallowRef<GatePrompt | null>(null)
export const staffConfirmPrompt = shallowRef<StaffConfirmPrompt | null>(null)
/** Why the last room didn't open. */
export const roomGateError = ref('')

/** Whether the user may enter a room's page. Everyone may see its placeholder, and takes no seat by that. */
export const gateRoomEntry = async (_roomId: number, _password: string): Promise<boolean> => true
/** Joins the room of the open staff confirmation; throws what the server says. */
export const confirmStaffJoin = async (): Promise<void> => {}
/** Declines the staff confirmation: back to the password question that it came from, if any. */
export function backToPasswordPrompt(): void {
  staffConfirmPrompt.value = null
}

/** Asks about a join code that was copied elsewhere; returns what ends that. */
export const watchClipboardJoinCode = (_router: Router) => (): void => {}

/** The user's way into a room, and out of it. */
export const currentJoinAttempt = readonly(ref<object | null>(null))
export const exitingRoom = readonly(ref(false))

/** Takes a new lease for the room's network at once. */
export const renewRoomLeaseNow = (): void => {}
/** Sends what the network client has traced so far. */
export const flushNetTrace = async (): Promise<void> => {}

const roomSocial = reactive({ members: [] as RoomMember[] })
/** The store that keeps the active room's detail loaded. */
export const useRoomSocial = () => roomSocial

registerPushReceivers({
  applyRoomPush: () => {},
  renewRoomLeaseNow,
  roomEntryBusy: () => currentJoinAttempt.value !== null || exitingRoom.value,
})
