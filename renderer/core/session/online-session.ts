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

/** Signs in locally from a login reply. A second factor, when asked for, comes first. */
export async function finishLogin(login: LoginResponse): Promise<LoginOutcome> {
  if (login.mfa_required) return { isNew: false, mfaChallenge: login.mfa_challenge }
  const { token, me } = login
  if (!token) throw new Error('登录响应缺少令牌')
  await setToken(token)
  if (me) await remember(me.user, token)
  return { isNew: login.is_new_user === true }
}

/**
 * Registers this client as the account's online one and makes the account the signed-in user. A refusal leaves
 * the token in place, so that the caller can take the account over with the value that the server expects.
 */
export async function enterOnlineSession(onlineId: string, expected?: string): Promise<void> {
  const token = getToken()
  if (!token) throw new Error('请重新验证账号')
  // Requests end with their account by themselves; what the main process is asked in between doesn't.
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
    // Another account may hold the page by now: neither its online session nor its token is ours to end.
    if (getToken() === token) await endOnServer().catch(() => {})
    if (getToken() === token) signOutLocally()
    throw error
  }
}

/** Goes on with the online session that the main process kept while the page was away. */
export async function resumeOnlineSession(): Promise<void> {
  const session = await bridge().app.getOnlineSession()
  if (!session) return
  await setToken(session.token)
  await setClientOnlineId(session.id)
  // The first protected call: a revoked token or a lost online session signs the page out right here.
  await apiRequest('/me/identities')
  await refreshMe()
}

/**
 * Signs the account in that was signed in when the client was last closed. Whoever signs out loses this way in; where
 * somebody else is online with the account by now, the user decides.
 */
export async function resumeLastAccount(): Promise<void> {
  const { token, accounts } = await bridge().prefs.get()
  if (!token || !accounts.some((account) => account.token === token)) return
  await setToken(token)
  await enterOnlineSession(crypto.randomUUID())
}

/** Ends the online session and signs out, whatever the server says and however long it takes. */
export async function logout(): Promise<void> {
  const token = getToken()
  // Closed by us first: the server's own close code would tell the user of a sign-in elsewhere.
  closeSocket()
  try {
    if (getClientOnlineId()) {
      // First, because the network of a test can't be given back any more once the session has ended on the server.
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

/** Another account may have been chosen while the server was asked. */
async function forgetLastToken(token: string | null) {
  const { token: last } = await bridge().prefs.get()
  if (last && last === token) await bridge().prefs.set({ token: null })
}
