export { activeGuide, canShowGuide, claimGuide, markGuideShown, releaseGuide } from './guide'
export { startRoomOnboarding, watchRoomOnboarding } from './later'
export {
  isTeachingEvent,
  teachingScopeKey,
  useTeachingScope,
  useViewModel,
  type TeachingScope,
} from './scope'
export { findTeachingElements, teachingTargetRevision, vRoomTeaching } from './targets'
export { roomOnboardingOpen, softwareOnboardingActive } from './open-tours'
