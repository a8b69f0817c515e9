/*
 * Finds or creates accounts and ends a sign-in with a login or a question for the second factor.
 * `enter` finishes at once for users without a second factor; for others it stores a challenge,
 * which `answer` exchanges for the login. The challenges live in the memory of one createSignIn
 * result, so both calls must go to the same one.
 */
import { randomUUID } from 'node:crypto'
import type { LoginResponse } from '@vostrala/api/records/session'
import { refuse } from '../http/refusal'
import type { World } from '../world'
import { MINUTE } from '../world/clock'
import { createUser, type User } from '../world/people'
import { currentTotpCode, useTotpCode } from '../world/totp'

/** The last step of every sign-in: returns a login, or asks for the second factor. */
export function createSignIn(world: World) {
  const challenges = new Map<string, { userId: number; until: number }>()

  function finish(user: User, isNew = false): LoginResponse {
    const { id, nickname, avatar_url } = user
    return {
      token: world.logins.create(id).token,
      me: { user: { id, nickname, avatar_url } },
      is_new_user: isNew,
    }
  }

  return {
    // The check on `account` keeps an empty input from matching a user with an empty field.
    find: (account: string): User | undefined =>
      [...world.users.values()].find(
        (user) => account && [user.phone, user.email, user.passport_id].includes(account),
      ),
    register(account: string): User {
      // The part from the @ on is cut first, then the last four characters are kept: "sunny"
      // before the @ gives 玩家unny, and a phone number ending in 1234 gives 玩家1234.
      const user = createUser(world.clock, world.nextId(), `玩家${account.replace(/@.*/, '').slice(-4)}`)
      if (account.includes('@')) user.email = account
      else user.phone = account
      world.users.set(user.id, user)
      return user
    },
    finish,
    enter(user: User): LoginResponse {
      if (!user.secondFactor || !user.totp) return finish(user)
      const challenge = randomUUID()
      // The challenge holds for five minutes, and its last millisecond still counts.
      challenges.set(challenge, { userId: user.id, until: world.clock.now() + 5 * MINUTE })
      // Demo accounts have no authenticator app, so developers read the code in the log.
      const code = currentTotpCode(user.totp.secret, user.totp.usedStep, world.clock.now())
      world.log(`authenticator code of ${user.nickname}: ${code}`)
      return { mfa_required: true, mfa_challenge: challenge }
    },
    answer(challenge: string, code: string): LoginResponse {
      const open = challenges.get(challenge)
      // An unknown challenge gives no user and is refused exactly like an expired one.
      const user = world.user(open?.userId ?? null)
      if (!open || !user || open.until < world.clock.now()) {
        challenges.delete(challenge)
        refuse(400, 'mfa_challenge_expired', '身份验证已超时，请重新登录')
      }
      if (!useTotpCode(user, code, world.clock.now())) refuse(400, 'code_invalid', '验证码不正确')
      // Removing the challenge before the login is created means that it can't be used for a
      // second one.
      challenges.delete(challenge)
      return finish(user)
    },
  }
}

export type SignIn = ReturnType<typeof createSignIn>
