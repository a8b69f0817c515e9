export { offerWhenQuiet } from './onboarding'
export { isDialogOpen, observePage } from './open-dialogs'
export {
  finishRoomOnboarding,
  roomOnboardingContext,
  roomOnboardingOpen,
  roomOnboardingStep,
  roomOnboardingSteps,
  startRoomOnboarding,
  watchRoomOnboarding,
  type RoomOnboardingStep,
} from './room-onboarding'
export {
  isTeachingEvent,
  teachingScopeKey,
  useTeachingScope,
  useViewModel,
  type TeachingContext,
  type TeachingPerson,
  type TeachingScope,
} from './scope'
export {
  finishSoftwareOnboarding,
  softwareOnboarding,
  softwareOnboardingActive,
  softwareOnboardingHasEvents,
  startSoftwareOnboarding,
} from './software-onboarding'
export { findTeachingElements, vRoomTeaching } from './targets'
export { findEditor, isWriting } from './writing'
