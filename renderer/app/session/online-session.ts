import { ApiError } from '@vostrala/api/error'
import type { LoginOutcome, LoginResponse } from '@vostrala/api/records/session'
import { bridge } from '../bridge'
import { persist } from '../data'
import {
  apiRequest,
  ConnectionError,
  getClientOnlineId,
  getToken,
  saveAccount,
  savedAccounts,
  setClientOnlineId,
  setToken,
  signOutLocally,
} from '../request'
import { closeSocket } from '../socket'
import { ANSWER_MS, applyMe, fetchMe, refreshMe } from './me'

/** How long signing out waits for a server that doesn't answer. */
const FAREWELL_MS = 2000

/** A registration that got no answer. The server may hold its id, and takes any other one for another client. */
let unanswered: { token: string; id: string } | null = null

const endOnServer = () => apiRequest('/auth/client-online', { method: 'DELETE', limitMs: FAREWELL_MS })

const remember = (
  { id, nickname, avatar_url }: { id: number; nickname: string; avatar_url: string },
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

/** Saved with the login; only a token that was kept without its account has to be asked about. */
async function accountOf(token: string): Promise<number> {
  const saved = savedAccounts.value.find((account) => account.token === token)
  if (saved?.id) return saved.id
  const { user } = await persist(fetchMe)
  await remember(user, token)
  return user.id
}

async function register(id: string, token: string, expected: string | undefined): Promise<void> {
  unanswered = { token, id }
  try {
    await persist(() =>
      apiRequest('/auth/client-online', { method: 'POST', body: { id, expected }, limitMs: ANSWER_MS }),
    )
    unanswered = null
  } catch (error) {
    if (error instanceof ApiError && error.status >= 400 && error.status < 500) unanswered = null
    throw error
  }
}

/**
 * Registers this client as the account's online one and makes the account the signed-in user. A refusal leaves
 * the token in place, so that the caller can take the account over with the value that the server expects.
 */
export async function enterOnlineSession(newId: string, expected?: string): Promise<void> {
  const token = getToken()
  if (!token) throw new Error('请重新验证账号')
  const checkAccount = () => {
    if (getToken() !== token) throw new DOMException('账号已切换', 'AbortError')
  }

  const resume = await bridge().app.getOnlineResume(await accountOf(token))
  checkAccount()
  const onlineId = unanswered?.token === token ? unanswered.id : newId
  await register(onlineId, token, expected ?? resume ?? undefined)
  try {
    await setClientOnlineId(onlineId)
    checkAccount()
    const me = await persist(fetchMe)
    await remember(me.user, token)
    checkAccount()
    applyMe(me)
  } catch (error) {
    // Another account may hold the page by now: neither its online session nor its token is ours to end.
    if (getToken() === token) {
      await endOnServer().catch(() => {})
      if (getToken() === token) signOutLocally()
    }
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
  await persist(() => apiRequest('/me/identities', { limitMs: ANSWER_MS }))
  await persist(refreshMe)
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

/** Ends the online session and signs out, whatever the server says. */
export async function logout(): Promise<void> {
  const token = getToken()
  // Closed by us first: the server's own close code would tell the user of a sign-in elsewhere.
  closeSocket()
  try {
    if (getClientOnlineId()) await endOnServer()
  } catch (error) {
    const inTrouble = error instanceof ConnectionError || (error instanceof ApiError && error.status >= 500)
    if (!inTrouble) throw error
    console.warn('退出时上报离线失败', error)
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
