/*
 * Makes protected actions wait until the caller has proven their identity again. `demand` refuses
 * with a new verification id, the client proves itself through `/me/sudo/verify`, and the repeated
 * call carries the id in `x-verification-session`. The proof is then moved from the shared
 * `verifications` map to the login, where it lasts for `PROVEN_FOR`. Users without any channel can
 * use their password instead, for the actions that allow it.
 */
import { randomUUID } from 'node:crypto'
import type { VerificationStatus } from '@vostrala/api/records/account'
import type { Call } from '../http/call'
import { Refusal, refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { MINUTE } from '../world/clock'
import type { Login } from '../world/logins'
import type { User } from '../world/people'
import { useTotpCode } from '../world/totp'

const PROVEN_FOR = 10 * MINUTE

/**
 * Lists only what the user has set up, with masked labels: 12345678901 becomes 123****8901, and
 * the part of an email before the @ shrinks to its first character and three asterisks.
 */
function channelsOf({ totp, phone, email }: User): VerificationStatus['channels'] {
  return [
    ...(totp ? [{ kind: 'totp' as const, label: '已绑定的验证器' }] : []),
    ...(phone ? [{ kind: 'phone' as const, label: phone.replace(/^(\d{3})\d{4}/, '$1****') }] : []),
    ...(email ? [{ kind: 'email' as const, label: email.replace(/^(.).*@/, '$1***@') }] : []),
  ]
}

/**
 * Protected actions need a recent proof of identity. Each refusal starts a new verification, whose id the repeated call
 * must send. After that, the login counts as proven for a while.
 */
export function createStepUp(world: World, api: Routes) {
  const verifications = new Map<string, { userId: number; passed: boolean }>()

  // The verify request names no verification id, so one correct code passes all the pending ones
  // of this user.
  function passAll(userId: number) {
    for (const verification of verifications.values()) {
      if (verification.userId === userId) verification.passed = true
    }
  }

  function demand(call: Call, user: User, login: Login, { passwordIsEnough = false } = {}) {
    const now = world.clock.now()
    const channels = channelsOf(user)
    const given = call.header('x-verification-session')
    const verification = verifications.get(given)
    // The user must match too, so an id issued to someone else has no effect. A passed id works
    // once: it is deleted here and its effect lives on in `provenUntil`.
    if (verification?.passed && verification.userId === user.id) {
      verifications.delete(given)
      login.provenUntil = now + PROVEN_FOR
    }
    if (login.provenUntil > now) return
    // The password counts only while the user has no channel at all. It never sets `provenUntil`,
    // so an action that doesn't pass `passwordIsEnough` still refuses.
    const byPassword = passwordIsEnough && !channels.length
    if (byPassword && login.passwordUntil > now) return

    const id = randomUUID()
    verifications.set(id, { userId: user.id, passed: false })
    // The code tells the client what to do next: use a channel, enter the password, or set up a
    // channel first.
    const code = channels.length
      ? 'sudo_required'
      : byPassword
        ? 'verification_bootstrap_required'
        : 'verification_channel_required'
    throw new Refusal(403, code, '请先验证身份', undefined, { 'X-Verification-Session': id })
  }

  api.signedIn('GET /me/sudo', (_call, user) => ({ channels: channelsOf(user) }))

  api.signedIn('POST /me/sudo/code', (call, user) => {
    const target = call.text('channel') === 'phone' ? user.phone : user.email
    if (!target) refuse(400, 'channel_unknown', '验证方式不可用')
    world.codes.send(target)
    return { expires_in: 600 }
  })

  api.signedIn('POST /me/sudo/verify', (call, user) => {
    const channel = call.text('channel')
    const code = call.text('code')
    // A channel the user hasn't set up leaves no target and isn't `totp`, so it ends in the same
    // refusal as a wrong code.
    const target = channel === 'phone' ? user.phone : channel === 'email' ? user.email : null
    if (target) world.codes.redeem(target, code)
    else if (channel !== 'totp' || !useTotpCode(user, code, world.clock.now())) {
      refuse(400, 'code_invalid', '验证码不正确')
    }
    passAll(user.id)
    return {}
  })

  api.signedIn('POST /me/sudo/check', (call, user, login) => demand(call, user, login))

  api.signedIn('POST /me/verification/bootstrap', (call, user, login) => {
    // A user without a password is refused before the comparison counts, so a missing field can't
    // match a missing password.
    if (!user.password || user.password !== call.text('password')) {
      refuse(400, 'password_wrong', '密码不正确')
    }
    login.passwordUntil = world.clock.now() + PROVEN_FOR
    return {}
  })

  return { demand }
}

export type StepUp = ReturnType<typeof createStepUp>
