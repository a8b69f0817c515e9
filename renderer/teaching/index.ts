export { activeGuide, canShowGuide, claimGuide, markGuideShown, releaseGuide } from './guide'
export {
  isTeachingEvent,
  teachingScopeKey,
  useTeachingScope,
  useViewModel,
  type TeachingScope,
} from './scope'
export { findTeachingElements, teachingTargetRevision, vRoomTeaching } from './targets'
export { roomOnboardingOpen, softwareOnboardingActive } from './open-tours'
