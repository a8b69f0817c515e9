/*
 * Groups the account calls by the stage at which they are needed: before sign-in, during it, by QR
 * code, for confirming the user's identity, and for managing the account. Each factory takes the
 * same kind of send adapter and returns its own table, so a part of the app can be given only the
 * calls it needs. Values travel between the calls through the caller: an id, a challenge or a
 * recovery token from one reply goes into the arguments of a later call. No session is stored
 * here.
 */
import { endpoints, type ApiAdapter } from './endpoints'
import type * as Account from './records/account'
import type { Items, Sent } from './records/page'
import type { CurrentUser, DeviceInfo, FeatureFlags, LoginResponse } from './records/session'

type Captcha = { captcha_token?: string }
/**
 * The literal type makes the caller write `client: 'app'` in each login body that includes this
 * type. The device may be left out.
 */
type Client = { client: 'app'; device?: DeviceInfo }
/**
 * Joined to a body with `&`, this keeps the named fields required but lets further ones through. A
 * misspelt extra field is therefore not caught by the compiler.
 */
type Json = Record<string, unknown>

/**
 * The feature flags arrive as a `Partial`, so a caller must supply a default for each flag it
 * reads. Starting a binding sits here beside starting a login because both give the same kind of
 * reply, though its path is under `/me`.
 */
export function createPublicApi(send: ApiAdapter) {
  const { get, post } = endpoints(send)
  return {
    providers: get<[], Items<Account.OAuthProvider>>('/public/oauth/providers'),
    startLogin: post<[provider: string, body?: Client], Account.OAuthStart>(
      '/auth/oauth/{provider}/start',
      'empty-body',
    ),
    startBinding: post<[provider: string, body?: Json], Account.OAuthStart>(
      '/me/identities/{provider}/start',
      'empty-body',
    ),
    ticket: get<[id: string], Account.OAuthTicket>('/auth/oauth/ticket/{id}'),
    captcha: get<[], Account.CaptchaConfig>('/public/captcha'),
    features: get<[], Partial<FeatureFlags>>('/public/features'),
  }
}

/**
 * Code, phone, password and MFA logins share one reply type, so a single handler can take the
 * result of any of them. Recovery is a separate path in two steps: the second call needs a
 * `recovery_token` along with a code, and it yields recovery codes instead of a login.
 */
export function createLoginApi(send: ApiAdapter) {
  const { post } = endpoints(send)
  return {
    sendCode: post<[body: { account: string } & Captcha], Account.SentCode>('/auth/login-code'),
    sendSMSCode: post<[body: { phone: string; scene: string } & Captcha], Account.SentCode>('/auth/sms-code'),
    code: post<[body: { account: string; code: string; method?: string } & Client & Captcha], LoginResponse>(
      '/auth/login/code',
    ),
    phone: post<[body: Json], LoginResponse>('/auth/login/phone'),
    password: post<[body: { account: string; password: string } & Client & Captcha], LoginResponse>(
      '/auth/login/password',
    ),
    verifyMFA: post<[body: { challenge: string; code: string }], LoginResponse>('/auth/mfa/verify'),
    startRecovery: post<[body: { account: string; code: string } & Captcha], Account.RecoveryStart>(
      '/auth/recovery/start',
    ),
    completeRecovery: post<[body: { recovery_token: string; code: string }], Account.RecoveryCodes>(
      '/auth/recovery/complete',
    ),
  }
}

/**
 * `ticket` and `poll` return the same state type, but `poll` also needs the secret, so whoever
 * starts a ticket must keep both values. Refusing a login is a `confirm` with `approve: false`,
 * not a call of its own.
 */
export function createQrLoginApi(send: ApiAdapter) {
  const { get, post, del } = endpoints(send)
  return {
    startDesktop: post<[body?: { device?: DeviceInfo }], Account.QrLoginTicket>(
      '/auth/qr/desktop',
      'empty-body',
    ),
    startMobile: post<[], Account.QrLoginTicket>('/me/qr/mobile'),
    ticket: get<[id: string], Account.QrLoginState>('/auth/qr/{id}'),
    scan: post<[id: string, body?: Json], unknown>('/auth/qr/{id}/scan', 'empty-body'),
    confirm: post<[id: string, body: { approve: boolean }], unknown>('/auth/qr/{id}/confirm'),
    poll: post<[id: string, body: { secret: string }], Account.QrLoginState>('/auth/qr/{id}/poll'),
    online: post<[body: { id: string; expected?: string }], unknown>('/auth/client-online'),
    offline: del<[]>('/auth/client-online', 'no-reply'),
    logout: post<[]>('/auth/logout', 'no-reply'),
  }
}

/**
 * `confirmMFA` takes a code for the setup that `startMFA` began, so it comes second. The code is
 * optional when MFA is disabled or recovery codes are regenerated.
 */
export function createVerificationApi(send: ApiAdapter) {
  const { get, post } = endpoints(send)
  return {
    status: get<[], Account.VerificationStatus>('/me/sudo'),
    sendCode: post<[body: { channel: string }], unknown>('/me/sudo/code'),
    verify: post<[body: { channel: string; code: string }], unknown>('/me/sudo/verify'),
    check: post<[]>('/me/sudo/check', 'no-reply'),
    bootstrap: post<[body: { password: string }], unknown>('/me/verification/bootstrap'),
    mfaStatus: get<[], Account.MfaStatus>('/me/mfa'),
    startMFA: post<[], Account.TotpSetup>('/me/mfa/totp/start'),
    confirmMFA: post<[body: { code: string }], Account.RecoveryCodes>('/me/mfa/totp/confirm'),
    disableMFA: post<[body?: { code: string }], unknown>('/me/mfa/disable', 'empty-body'),
    regenerateRecoveryCodes: post<[body?: { code: string }], Account.RecoveryCodes>(
      '/me/mfa/recovery-codes',
      'empty-body',
    ),
  }
}

/**
 * Derived from the factory, so the type follows the table when an entry is added or changed.
 */
export type VerificationApi = ReturnType<typeof createVerificationApi>

/**
 * Three calls share `/me/deletion` and differ only in the method: GET reads, POST requests and
 * DELETE cancels. Binding a phone returns the updated user, whereas binding an email returns
 * nothing, so the caller needs another call to see the new state.
 */
export function createAccountApi(send: ApiAdapter) {
  const { get, post, put, del } = endpoints(send)
  return {
    identities: get<[], Sent<Account.Identities>>('/me/identities'),
    bindPhone: post<[body: { phone: string; code: string }], CurrentUser>('/me/identities/phone'),
    rebindPhone: post<[body: { old_code: string; phone: string; code: string }], CurrentUser>(
      '/me/identities/phone/rebind',
    ),
    sendEmailCode: post<[body: { email: string }], Account.SentCode>('/me/identities/email/code'),
    bindEmail: post<[body: { email: string; code: string } & Json]>('/me/identities/email', 'no-reply'),
    unbindIdentity: del<[provider: string, body?: Json]>(
      '/me/identities/{provider}',
      'empty-body',
      'no-reply',
    ),
    setPassword: put<[body: { password: string } & Json], unknown>('/me/password'),
    deletion: get<[], unknown>('/me/deletion'),
    checkDeletion: get<[], unknown>('/me/deletion/check'),
    requestDeletion: post<[body: Json], unknown>('/me/deletion'),
    cancelDeletion: del<[], unknown>('/me/deletion'),
  }
}
