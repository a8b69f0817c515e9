import type { RoomDetail } from '@vostrala/api/records/rooms'
import { ref, shallowRef } from 'vue'

/** The join gate takes this file's place. Until then it asks nothing and lets everyone in. */

interface GatePrompt {
  room: Pick<RoomDetail, 'id' | 'title'>
}
export interface StaffConfirmPrompt extends GatePrompt {
  /** Shown after the question. */
  message: string
}

/** What the user is asked before a room opens; at most one of them at a time. */
export const passwordPrompt = shallowRef<GatePrompt | null>(null)
export const membershipPrompt = shallowRef<GatePrompt | null>(null)
export const staffConfirmPrompt = shallowRef<StaffConfirmPrompt | null>(null)
/** Why the last room didn't open. */
export const roomGateError = ref('')

/** Whether the user may enter a room's page. */
export const gateRoomEntry: (roomId: number, password: string) => Promise<boolean> = async () => true
/** Joins the room of the open staff confirmation; throws what the server says. */
export const confirmStaffJoin = async (): Promise<void> => {}
/** Declines the staff confirmation: back to the password question that it came from, if any. */
export function backToPasswordPrompt(): void {
  staffConfirmPrompt.value = null
}
