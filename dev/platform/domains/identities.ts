/*
 * Shows and changes the ways a user can be identified: phone, e-mail, outside accounts and
 * password. A new phone number or e-mail address is bound after a code sent to it has been
 * redeemed, and replacing a phone number, binding an e-mail address or setting a password also
 * demands a step-up. Both phone routes end in `bindPhone`, and `bind` records the time that the
 * list of identities shows later. The Steam library is made up from the world's games.
 */
import type { Identities, SteamLibrary } from '@vostrala/api/records/account'
import type { CurrentUser } from '@vostrala/api/records/session'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { User } from '../world/people'
import { EMAIL, PHONE } from './auth'
import { providers } from './oauth'
import type { StepUp } from './step-up'

/**
 * Copies named fields instead of spreading the user, so a field added to `User` doesn't reach
 * clients by itself. Of the password it tells only whether there is one.
 */
export function currentUser(user: User): CurrentUser {
  const { id, nickname, avatar_url, passport_id, phone, email, password, realname_verified, created_at } =
    user
  return {
    id,
    nickname,
    avatar_url,
    passport_id,
    phone,
    email,
    has_password: password !== null,
    realname_verified,
    created_at,
  }
}

/**
 * Letters here are a to z in either case. Everything that is neither such a letter nor a digit
 * falls into the third kind, Chinese characters and spaces included.
 */
const KINDS_OF_CHARACTERS = [/[a-z]/i, /\d/, /[^a-z\d]/i]

/** The phone number, the e-mail address, the outside accounts and the password of an account. */
export function identityRoutes(world: World, api: Routes, stepUp: StepUp) {
  /** When a phone number or e-mail address was bound. Those that aren't in here came with the registration. */
  const boundAt = new Map<string, string>()
  // The owner is left out, so a user's own current value doesn't count as taken.
  const taken = (field: 'phone' | 'email', value: string, owner: User) =>
    [...world.users.values()].some((user) => user !== owner && user[field] === value)

  // The time is stored under the value, not the user. That works because `taken` keeps two
  // accounts from holding the same value.
  function bind(field: 'phone' | 'email', value: string, user: User) {
    user[field] = value
    boundAt.set(value, world.clock.iso())
  }

  api.signedIn('GET /me/identities', (_call, user): Identities => {
    // A null nickname means unbound and gives no `bound_at`. A value missing from `boundAt` falls
    // back to the time the account was created.
    const item = (provider: string, label: string, nickname: string | null, can_login: boolean) => ({
      provider,
      label,
      bound: nickname !== null,
      nickname: nickname ?? '',
      bound_at: nickname === null ? undefined : (boundAt.get(nickname) ?? user.created_at),
      can_login,
    })
    // For outside accounts the unbound item is only a base: a stored identity is spread over it,
    // and `bound` comes last so that it always follows the map.
    return {
      items: [
        item('phone', '手机号', user.phone, true),
        item('email', '邮箱', user.email, true),
        ...providers.map(({ provider, label, can_login }) => ({
          ...item(provider, label, null, can_login),
          ...user.identities.get(provider),
          bound: user.identities.has(provider),
        })),
      ],
      phone: user.phone ?? '',
      has_password: user.password !== null,
      password_updated_at: user.password_updated_at ?? undefined,
    }
  })

  // The format and the owner are checked before the code is redeemed. The result of `redeem` isn't
  // used, so it has to throw on a wrong code to keep `bind` from running.
  function bindPhone(user: User, phone: string, code: string) {
    if (!PHONE.test(phone)) refuseField('phone', '请填写 11 位手机号')
    if (taken('phone', phone, user)) refuse(400, 'phone_taken', '这个手机号已绑定其他账号')
    world.codes.redeem(phone, code)
    bind('phone', phone, user)
    return currentUser(user)
  }

  api.signedIn('POST /me/identities/phone', (call, user) => {
    if (user.phone) refuse(400, 'phone_bound', '已经绑定了手机号')
    return bindPhone(user, call.text('phone'), call.text('code'))
  })

  api.signedIn('POST /me/identities/phone/rebind', (call, user, login) => {
    if (!user.phone) refuse(400, 'phone_missing', '还没有绑定手机号')
    stepUp.demand(call, user, login)
    return bindPhone(user, call.text('phone'), call.text('code'))
  })

  api.signedIn('POST /me/identities/email/code', (call) => {
    const email = call.text('email')
    if (!EMAIL.test(email)) refuseField('email', '邮箱地址不正确')
    world.codes.send(email)
    return { expires_in: 600 }
  })

  api.signedIn('POST /me/identities/email', (call, user, login) => {
    const email = call.text('email')
    if (taken('email', email, user)) refuse(400, 'email_taken', '这个邮箱已绑定其他账号')
    stepUp.demand(call, user, login)
    // Redeemed for the same address that is bound next, so a code sent to one address can't bind
    // another.
    world.codes.redeem(email, call.text('code'))
    bind('email', email, user)
  })

  api.signedIn('PUT /me/password', (call, user, login) => {
    const password = call.text('password')
    // Counts how many kinds occur, not how often. '12345678' has one and is refused; 'abcd1234'
    // has two and passes.
    const kinds = KINDS_OF_CHARACTERS.filter((kind) => kind.test(password)).length
    if (password.length < 8 || password.length > 64 || kinds < 2) {
      refuseField('password', '密码要 8 到 64 位，并包含字母、数字或符号里的两种')
    }
    // Comes after the format check, so a password that would be refused anyway doesn't ask for a
    // step-up.
    stepUp.demand(call, user, login)
    user.password = password
    user.password_updated_at = world.clock.iso()
    world.logins.revoke(user.id, '密码已修改，请重新登录', login.token)
    return {}
  })

  api.signedIn('GET /me/steam/library', (_call, user): SteamLibrary => {
    if (!user.identities.has('steam')) {
      const nothing = { game_count: 0, total_playtime_minutes: 0, games: [] }
      return { linked: false, stale: false, public: false, ...nothing }
    }
    // The index counts games without a Steam id, too, so skipped games leave gaps in the
    // playtimes. The first game gets 7300 minutes, the second 6150 and the seventh 400; an eighth
    // would fall below zero.
    const games = world.games.flatMap(({ code, name, steam_app_id }, index) =>
      steam_app_id === null
        ? []
        : [{ app_id: steam_app_id, name, game_code: code, playtime_minutes: 7_300 - index * 1_150 }],
    )
    return {
      linked: true,
      stale: false,
      public: true,
      synced_at: world.clock.iso(),
      game_count: 48,
      total_playtime_minutes: 61_200,
      account_created_year: 2014,
      games,
    }
  })
}
