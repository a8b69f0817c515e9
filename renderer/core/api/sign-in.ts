/*
 * Signs a user in with a password, a code, a QR code or an OAuth provider. However the server's
 * login is obtained, it ends in `finishLogin`, whose outcome goes back to the caller. The QR and
 * OAuth ways take several steps: one call starts them, and later calls ask for the state by id
 * until there is a login to finish.
 */
import type { OAuthTicket, PhoneRecord } from '@vostrala/api/records/account'
import type { LoginOutcome } from '@vostrala/api/records/session'
import { finishLogin, getDeviceInfo } from '../session'
import { loginApi, publicApi, qrLoginApi } from './families'

/**
 * Sent with password, code and OAuth logins, so that the server learns which client and device
 * ask.
 */
const thisClient = async () => ({ client: 'app' as const, device: await getDeviceInfo() })

export const sendLoginCode = (account: string, captchaToken?: string) =>
  loginApi.sendCode({ account, captcha_token: captchaToken })

export const sendSmsCode = (phone: string, scene = 'bind', captchaToken?: string) =>
  loginApi.sendSMSCode({ phone, scene, captcha_token: captchaToken })

export async function loginWithPassword(account: string, password: string, captchaToken?: string) {
  const body = { account, password, ...(await thisClient()), captcha_token: captchaToken }
  return finishLogin(await loginApi.password(body))
}

export async function loginWithCode(account: string, code: string, captchaToken?: string, method?: string) {
  const body = { account, code, method, ...(await thisClient()), captcha_token: captchaToken }
  return finishLogin(await loginApi.code(body))
}

/**
 * Sends only the challenge and the code, without the client and device that the other logins name.
 */
export const verifyLoginMfa = async (challenge: string, code: string) =>
  finishLogin(await loginApi.verifyMFA({ challenge, code }))

export const startDesktopQrLogin = async () => qrLoginApi.startDesktop({ device: await getDeviceInfo() })

/**
 * Asks for the state of a QR login, and signs in once the phone has approved it. `wanted` is checked before that,
 * because the user may have chosen another way to sign in meanwhile.
 */
export async function pollDesktopQrLogin(
  id: string,
  secret: string,
  wanted = () => true,
): Promise<{ status: string; phone?: PhoneRecord | null; outcome?: LoginOutcome }> {
  const { status, phone, login } = await qrLoginApi.poll(id, { secret })
  // Needs more than the status: if `login` is missing or the user no longer wants it, the caller
  // gets the status without an `outcome`, and nobody is signed in.
  if (status === 'done' && login && wanted()) return { status, outcome: await finishLogin(login) }
  // `approved` is reported as `scanned`, because the login is used only once the status is `done`.
  return { status: status === 'approved' ? 'scanned' : status, phone }
}

export const startMobileQr = () => qrLoginApi.startMobile()
export const getQrTicket = (id: string) => qrLoginApi.ticket(id)
export const confirmQrLogin = (id: string, approve: boolean) => qrLoginApi.confirm(id, { approve })

export const listOAuthProviders = async () => (await publicApi.providers()).items ?? []
export const startOAuthLogin = async (provider: string) => publicApi.startLogin(provider, await thisClient())
export const startOAuthBinding = (provider: string) => publicApi.startBinding(provider)
export const getOAuthTicket = (id: string) => publicApi.ticket(id)

/**
 * Throws for a ticket without a login, so the caller must wait until the ticket from
 * `getOAuthTicket` has one.
 */
export async function finishOAuthLogin({ login }: OAuthTicket): Promise<LoginOutcome> {
  if (!login) throw new Error('授权结果里没有登录信息')
  return finishLogin(login)
}
