import type { RoomDetail } from '@vostrala/api/records/rooms'
import { ref, shallowRef } from 'vue'
import type { Router } from 'vue-router'

// Seams: what the frame asks of rooms. Nobody joins one yet, so there is nothing to ask.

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
