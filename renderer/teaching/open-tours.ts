import { readonly, ref, shallowRef } from 'vue'

export const softwareOnboardingActive = readonly(ref(false))
export const roomOnboardingOpen = readonly(ref(false))

/** The room that the room tour stands in for; the room's page keeps it current. */
export const roomOnboardingContext = shallowRef({ roomId: 0, memberIds: [] as number[], canLaunch: false })
