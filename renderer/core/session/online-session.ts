import { ApiError } from '@vostrala/api/error'
import type { CurrentUser, LoginOutcome, LoginResponse } from '@vostrala/api/records/session'
import { bridge } from '../bridge'
import {
  accountSwitched,
  apiRequest,
  getClientOnlineId,
  getToken,
  giveUpOnlineSession,
  inTime,
  NoAnswerError,
  saveAccount,
  setClientOnlineId,
  setToken,
  signOutLocally,
} from '../request'
import { closeSocket } from '../socket'
import { applyMe, fetchMe, refreshMe } from './me'
import { registerOnline } from './registration'

/** How long signing out waits for a server that doesn't answer. */
const FAREWELL_MS = 2000

function endOnServer() {
  giveUpOnlineSession()
  return apiRequest('/auth/client-online', { method: 'DELETE', limitMs: FAREWELL_MS })
}

const remember = (
  { id, nickname, avatar_url }: Pick<CurrentUser, 'id' | 'nickname' | 'avatar_url'>,
  token: string,
) => saveAccount({ id, nickname, avatar_url, token })

/** Stores the token of a login reply. If the server requires a second factor first, returns only its challenge. */
export async function finishLogin(login: LoginResponse): Promise<LoginOutcome> {
  if (login.mfa_required) return { isNew: false, mfaChallenge: login.mfa_challenge }
  const { token, me } = login
  if (!token) throw new Error('登录响应缺少令牌')
  await setToken(token)
  if (me) await remember(me.user, token)
  return { isNew: login.is_new_user === true }
}

/**
 * Registers this client as the one that is online with the account, and signs the user in. After a refusal, the token
 * stays: the caller can take the account over with the `expected` value that the refusal contains.
 */
export async function enterOnlineSession(onlineId: string, expected?: string): Promise<void> {
  const token = getToken()
  if (!token) throw new Error('请重新验证账号')
  // Throws if the account has changed. Needed after calls to the main process, which aren't aborted like requests.
  const checkAccount = () => {
    if (getToken() !== token) throw accountSwitched()
  }

  const { user } = await fetchMe()
  await remember(user, token)
  const resume = await bridge().app.getOnlineResume(user.id)
  checkAccount()
  await registerOnline(onlineId, expected ?? resume ?? undefined)
  try {
    await setClientOnlineId(onlineId)
    checkAccount()
    applyMe(await fetchMe())
  } catch (error) {
    // If another account has signed in meanwhile, its online session and its token must stay.
    if (getToken() === token) await endOnServer().catch(() => {})
    if (getToken() === token) signOutLocally()
    throw error
  }
}

/** Continues the online session that the main process kept while the page was reloaded. */
export async function resumeOnlineSession(): Promise<void> {
  const session = await bridge().app.getOnlineSession()
  if (!session) return
  await setToken(session.token)
  await setClientOnlineId(session.id)
  // The first protected request: it signs the page out if the token was revoked or the online session is lost.
  await apiRequest('/me/identities')
  await refreshMe()
}

/**
 * Signs in the account that was signed in when the client was last closed, unless the user had signed out. Fails if
 * somebody else is online with the account by now, so that the user can decide.
 */
export async function resumeLastAccount(): Promise<void> {
  const { token, accounts } = await bridge().prefs.get()
  if (!token || !accounts.some((account) => account.token === token)) return
  await setToken(token)
  await enterOnlineSession(crypto.randomUUID())
}

/** Ends the online session and signs out, even if the server refuses or doesn't answer. */
export async function logout(): Promise<void> {
  const token = getToken()
  // Closed first: the server would close the socket with a code that tells the user of a sign-in elsewhere.
  closeSocket()
  try {
    if (getClientOnlineId()) {
      // The main process ends a running network test now, because the test needs the session to return its network.
      await inTime(bridge().app.setOnlineSession(null), FAREWELL_MS).catch(() => {})
      if (getToken() === token) await endOnServer()
    }
  } catch (error) {
    if (error instanceof ApiError && error.status >= 500)
      console.warn('退出时上报离线失败', error.status, error.code)
    else if (error instanceof NoAnswerError) console.warn('退出时上报离线失败', error.message)
    else throw error
  } finally {
    if (getToken() === token) signOutLocally()
    await forgetLastToken(token).catch((error) => console.warn('[preferences] 退出登录未能保存', error))
  }
}

/** Removes the stored token, unless the user has chosen another account meanwhile. */
async function forgetLastToken(token: string | null) {
  const { token: last } = await bridge().prefs.get()
  if (last && last === token) await bridge().prefs.set({ token: null })
}
