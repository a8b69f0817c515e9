export { activeGuide, canShowGuide, claimGuide, markGuideShown, releaseGuide } from './guide'
export { startRoomOnboarding, startSoftwareOnboarding, watchRoomOnboarding } from './later'
export {
  isTeachingEvent,
  teachingScopeKey,
  useTeachingScope,
  useViewModel,
  type TeachingContext,
  type TeachingScope,
} from './scope'
export { findTeachingElements, teachingTargetRevision, vRoomTeaching } from './targets'
export { roomOnboardingContext, roomOnboardingOpen, softwareOnboardingActive } from './open-tours'
