export { isTeachingEvent, teachingScopeKey, useTeachingScope, type TeachingScope } from './scope'
export { findTeachingElements, teachingTargetRevision, vRoomTeaching } from './targets'
export { activeGuide, canShowGuide, claimGuide, markGuideShown, releaseGuide } from './guide'
export { teachingModelSchemas, type TeachingView } from './schemas'
