import { readonly, ref } from 'vue'
import { createOnboarding } from './onboarding'

export const softwareOnboarding = createOnboarding('software', 'vostrala.software-onboarding.v1.')
const hasEvents = ref(true)

export const softwareOnboardingActive = softwareOnboarding.open
/** Whether there are events. Without any, the tour leaves out the step about them. */
export const softwareOnboardingHasEvents = readonly(hasEvents)
export const finishSoftwareOnboarding = softwareOnboarding.finish

/** Opens the tour through the client for the user, also when they have seen it before. */
export function startSoftwareOnboarding(userId: number | undefined, includeEvents: boolean): void {
  if (softwareOnboarding.start(userId)) hasEvents.value = includeEvents
}
