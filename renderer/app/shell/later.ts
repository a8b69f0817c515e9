import { readonly, ref } from 'vue'

/**
 * What the frame asks of features that are still to come. Each entry does nothing by itself; the feature named above it
 * takes its place, under the same name.
 */

// Rooms: whether the user is on the way into or out of a room.
export const currentJoinAttempt = readonly(ref<object | null>(null))
export const exitingRoom = readonly(ref(false))

// Rooms: sends what the network client has traced so far.
export const flushNetTrace = async (): Promise<void> => {}

// Voice: whether voice was used in the room; null when this machine can't tell.
export const wasRoomVoiced = (_roomId: number): boolean | null => false
