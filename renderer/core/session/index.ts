import { ready } from './bootstrap'
import { currentUser, myClubs } from './me'

/** The page's session: who is signed in, how they sign in and out, and what survives a restart. */
export { ensureSession, getDeviceInfo, loadOverlayBackends } from './bootstrap'
export { changeUser, checkUser, fetchMe, refreshMe } from './me'
export { enterOnlineSession, finishLogin, logout, resumeOnlineSession } from './online-session'

/** Read-only views of the signed-in user, and whether the session's restoration has settled. */
export const useSession = () => ({ currentUser, myClubs, ready })
