import type { RoomMember } from '@vostrala/api/records/rooms'
import type { ServerFrame } from '@vostrala/ws-protocol'
import { reactive } from 'vue'

// Seams: what the frame asks of chat. No conversation is loaded, so its pushes have nothing to change.

/** Keeps conversations in step with the server, and the machine's notices with the user's preference. */
export const startChatSync = (_options: { notifications: boolean }): void => {}
/** Over all conversations. */
export const unreadCount = (): number => 0

const roomSocial = reactive({ members: [] as RoomMember[] })
/** The store that keeps the active room's detail loaded. */
export const useRoomSocial = () => roomSocial

export const forwardChatPush = (_frame: ServerFrame): void => {}
export const applyServicePresence = (_userId: number, _online: boolean): void => {}
export const resyncChat = (_forced: boolean): void => {}
export const refreshAllInviteRooms = (_roomIds?: number[]): void => {}
export const applyRoomPush = (_frame: ServerFrame): void => {}
