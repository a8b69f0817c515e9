import { randomUUID } from 'node:crypto'
import type { Call } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { createTotpSecret, totpStep, totpUri, useTotpCode } from '../world/totp'
import type { Captcha } from './captcha'
import { createRecoveryCodes } from './mfa'
import type { SignIn } from './sign-in'

export const PHONE = /^1[3-9]\d{9}$/
export const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

/** Sign-in by code, password or authenticator, and recovery for users who have lost their authenticator. */
export function authRoutes(world: World, api: Routes, signIn: SignIn, captcha: Captcha) {
  const recoveries = new Map<string, { userId: number; secret: string }>()

  function sendCode(target: string) {
    return { expires_in: 600, debug_code: world.codes.send(target) }
  }

  api.open('POST /auth/login-code', async (call) => {
    await captcha.demand(call)
    const account = call.text('account')
    if (!PHONE.test(account) && !EMAIL.test(account)) refuseField('account', '请填写手机号或邮箱')
    if (!signIn.find(account) && !world.settings.features.registration) {
      refuse(400, 'account_unknown', '账号不存在')
    }
    return sendCode(account)
  })

  api.open('POST /auth/sms-code', async (call) => {
    const phone = call.text('phone')
    if (!PHONE.test(phone)) refuseField('phone', '请填写 11 位手机号')
    return sendCode(phone)
  })

  function byAuthenticator(call: Call) {
    const user = signIn.find(call.text('account'))
    if (!user || !useTotpCode(user, call.text('code'), world.clock.now())) {
      refuse(400, 'code_invalid', '账号或动态码不正确')
    }
    return signIn.finish(user)
  }

  api.open('POST /auth/login/code', async (call) => {
    await captcha.demand(call)
    if (call.text('method') === 'totp') return byAuthenticator(call)
    const account = call.text('account')
    world.codes.redeem(account, call.text('code'))
    const known = signIn.find(account)
    if (known) return signIn.enter(known)
    if (!world.settings.features.registration) refuse(400, 'account_unknown', '账号不存在')
    return signIn.finish(signIn.register(account), true)
  })

  api.open('POST /auth/login/password', async (call) => {
    await captcha.demand(call)
    const user = signIn.find(call.text('account'))
    if (!user?.password || user.password !== call.text('password')) {
      refuse(400, 'password_wrong', '账号或密码不正确')
    }
    return signIn.enter(user)
  })

  api.open('POST /auth/mfa/verify', (call) => signIn.answer(call.text('challenge'), call.text('code')))

  api.open('POST /auth/recovery/start', async (call) => {
    await captcha.demand(call)
    const user = signIn.find(call.text('account'))
    if (!user?.recoveryCodes.includes(call.text('code').trim().toUpperCase())) {
      refuse(400, 'recovery_code_wrong', '账号或恢复码不正确')
    }
    const recovery_token = randomUUID()
    const secret = createTotpSecret()
    recoveries.set(recovery_token, { userId: user.id, secret })
    return { recovery_token, secret, uri: totpUri(secret, call.text('account')) }
  })

  api.open('POST /auth/recovery/complete', (call) => {
    const token = call.text('recovery_token')
    const recovery = recoveries.get(token)
    const user = world.user(recovery?.userId ?? null)
    if (!recovery || !user) refuse(400, 'recovery_expired', '恢复已超时，请重新开始')
    const step = totpStep(recovery.secret, call.text('code'), world.clock.now())
    if (step === null) refuse(400, 'code_invalid', '动态码不正确')
    recoveries.delete(token)
    user.totp = { secret: recovery.secret, usedStep: step }
    user.recoveryCodes = createRecoveryCodes()
    world.logins.revoke(user.id, '验证器已重新绑定，请重新登录')
    world.logins.online.delete(user.id)
    world.hub.close(user.id, 4003, '验证器已重新绑定，请重新登录')
    return { recovery_codes: user.recoveryCodes }
  })
}
