import { readonly, ref } from 'vue'

// Seams: nobody joins a room yet, so there is nothing to renew or trace.

/** The user's way into a room, and out of it. */
export const currentJoinAttempt = readonly(ref<object | null>(null))
export const exitingRoom = readonly(ref(false))

/** Takes a new lease for the room's network at once. */
export const renewRoomLeaseNow = (): void => {}
/** Sends what the network client has traced so far. */
export const flushNetTrace = async (): Promise<void> => {}
