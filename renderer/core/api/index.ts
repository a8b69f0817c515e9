import {
  enterOnlineSession,
  finishLogin,
  getDeviceInfo,
  loadOverlayBackends,
  logout,
  refreshMe,
  resumeOnlineSession,
} from '../session'
import * as account from './account'
import * as checkins from './checkins'
import * as cloudHosts from './cloud-hosts'
import * as clubService from './club-service'
import * as clubs from './clubs'
import * as commerce from './commerce'
import * as conversations from './conversations'
import * as events from './events'
import * as growth from './growth'
import * as messageImages from './message-images'
import * as people from './people'
import { saveProfile } from './profile-actions'
import * as ratings from './ratings'
import * as referrals from './referrals'
import * as roomNetwork from './room-network'
import * as roomSettings from './room-settings'
import * as rooms from './rooms'
import * as signIn from './sign-in'
import * as support from './support'
import * as voice from './voice'

export { verificationApi } from './families'
export { defineMutation, invalidateResources } from './mutation'
export { isClubStaffConfirmationRequired } from './refusals'
export { optimisticPatch } from './optimistic-patch'

/** Everything that a view may ask of the platform. */
export const api = {
  ...signIn,
  ...account,
  saveProfile,
  ...rooms,
  ...roomSettings,
  ...ratings,
  ...roomNetwork,
  ...voice,
  ...cloudHosts,
  ...conversations,
  ...clubService,
  ...messageImages,
  ...people,
  ...clubs,
  ...checkins,
  ...events,
  ...commerce,
  ...growth,
  ...referrals,
  ...support,
  enterOnlineSession,
  finishLogin,
  getDeviceInfo,
  loadOverlayBackends,
  logout,
  refreshMe,
  resumeOnlineSession,
}
