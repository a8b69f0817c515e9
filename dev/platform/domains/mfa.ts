/*
 * Binds an authenticator in two steps and manages the recovery codes. Starting creates a secret
 * that waits in `pending`; the user's account changes only when a code made from that secret is
 * confirmed. Confirming also issues the first recovery codes.
 */
import { randomBytes } from 'node:crypto'
import type { MfaStatus, RecoveryCodes, TotpSetup } from '@vostrala/api/records/account'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { createTotpSecret, totpStep, totpUri } from '../world/totp'
import type { StepUp } from './step-up'

/**
 * Four random bytes give eight hex digits, split in the middle, as in '9F3A-07BC'.
 */
export function createRecoveryCodes(): string[] {
  return Array.from({ length: 8 }, () => {
    const text = randomBytes(4).toString('hex').toUpperCase()
    return `${text.slice(0, 4)}-${text.slice(4)}`
  })
}

/** Binding and unbinding the authenticator. */
export function mfaRoutes(world: World, api: Routes, stepUp: StepUp) {
  // Kept in memory by user id. Starting again replaces the secret, so codes from the earlier one
  // stop working.
  const pending = new Map<number, string>()

  api.signedIn('GET /me/mfa', (_call, user): MfaStatus => ({
    enabled: user.totp !== null,
    recovery_remaining: user.recoveryCodes.length,
  }))

  api.signedIn('POST /me/mfa/totp/start', (call, user, login): TotpSetup => {
    if (user.totp) refuse(400, 'totp_bound', '已经绑定了验证器')
    stepUp.demand(call, user, login, { passwordIsEnough: true })
    const secret = createTotpSecret()
    pending.set(user.id, secret)
    return {
      secret,
      secret_formatted: secret.replace(/(.{4})(?=.)/g, '$1 '),
      uri: totpUri(secret, user.nickname),
    }
  })

  api.signedIn('POST /me/mfa/totp/confirm', (call, user): RecoveryCodes => {
    const secret = pending.get(user.id)
    if (!secret) refuse(400, 'totp_not_started', '请重新发起绑定')
    const step = totpStep(secret, call.text('code'), world.clock.now())
    if (step === null) refuse(400, 'code_invalid', '验证码不正确')
    pending.delete(user.id)
    // The step of the confirming code is stored as already used.
    user.totp = { secret, usedStep: step }
    user.recoveryCodes = createRecoveryCodes()
    return { recovery_codes: user.recoveryCodes }
  })

  api.signedIn('POST /me/mfa/disable', (call, user, login) => {
    stepUp.demand(call, user, login)
    user.totp = null
    user.secondFactor = false
    user.recoveryCodes = []
    return {}
  })

  api.signedIn('POST /me/mfa/recovery-codes', (call, user, login) => {
    stepUp.demand(call, user, login)
    // Replaces the whole list, so unused old codes are gone.
    user.recoveryCodes = createRecoveryCodes()
    return { recovery_codes: user.recoveryCodes }
  })
}
