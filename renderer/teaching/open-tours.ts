import { readonly, ref } from 'vue'

export const softwareOnboardingActive = readonly(ref(false))
export const roomOnboardingOpen = readonly(ref(false))
