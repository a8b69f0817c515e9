import { defineAsyncComponent } from 'vue'

export { activeGuide, canShowGuide, claimGuide, markGuideShown, releaseGuide } from './guide'
export {
  isTeachingEvent,
  teachingScopeKey,
  useTeachingScope,
  useViewModel,
  type TeachingScope,
} from './scope'
export { findTeachingElements, teachingTargetRevision, vRoomTeaching } from './targets'
export * from './later'

export const RoomOnboardingScene = defineAsyncComponent(() => import('./RoomOnboardingScene.vue'))
export const SoftwareOnboardingScene = defineAsyncComponent(() => import('./SoftwareOnboardingScene.vue'))
