/*
 * Checks the ways of signing in, and what a session may do afterwards, by sending requests to a
 * running demo platform. apiClient makes calls without a session unless given a header, while
 * enter signs an account in and also returns the reply to its attempt to go online.
 * platform.controls supplies what a person would get from a phone or an authenticator. Steps
 * within a test build on each other, because codes and proofs are used up on the way.
 */
import { createHash } from 'node:crypto'
import type { MeResponse } from '@vostrala/api/records/session'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { apiClient, connect, enter } from './client'
import { startPlatform, type DemoAccount, type Platform } from './index'

let platform: Platform
let accounts: Record<'usual' | 'other' | 'secondFactor' | 'staff' | 'newcomer' | 'guest', DemoAccount>

// Tests use up codes, change a password and switch the captcha on, so each gets a platform of its
// own.
beforeEach(async () => {
  platform = await startPlatform()
  // The names are given by position, and the cast hides a mismatch from the compiler. If the
  // platform lists its accounts in another order, the tests run with the wrong ones.
  const [usual, other, secondFactor, staff, newcomer, guest] = platform.accounts as [
    DemoAccount,
    DemoAccount,
    DemoAccount,
    DemoAccount,
    DemoAccount,
    DemoAccount,
  ]
  accounts = { usual, other, secondFactor, staff, newcomer, guest }
})
// Returns the result of stop, so that vitest waits for it if it is a promise.
afterEach(() => platform.stop())

test('a password opens the account; a wrong one is refused without ending anything', async () => {
  const { name, nickname } = accounts.usual
  const refused = await apiClient(platform)('POST /auth/login/password', { account: name, password: 'no' })
  expect(refused).toMatchObject({ status: 400, body: { error: { code: 'password_wrong' } } })

  // Signing in after the refusal shows that the wrong password has not locked the account.
  const { call } = await enter(platform, accounts.usual)
  const { user, active_room } = (await call<MeResponse>('GET /me')).body
  expect({ user, active_room }).toMatchObject({ user: { nickname, phone: name }, active_room: null })
  expect((await fetch(user.avatar_url)).headers.get('content-type')).toBe('image/svg+xml')
  expect((await apiClient(platform, { Authorization: 'Bearer nobody' })('GET /me')).status).toBe(401)
})

test('a sent code works once, and makes an account for a new number', async () => {
  const call = apiClient(platform)
  const { debug_code } = (await call('POST /auth/login-code', { account: accounts.usual.name })).body
  expect(debug_code).toBe(accounts.usual.code)
  const login = { account: accounts.usual.name, code: debug_code }
  expect((await call('POST /auth/login/code', login)).body).toMatchObject({ is_new_user: false })
  // The body is the same as before, so the refusal shows that the first use consumed the code.
  expect((await call('POST /auth/login/code', login)).status).toBe(400)

  await call('POST /auth/login-code', { account: '13912345678' })
  const code = platform.controls.sentCode('13912345678')
  const fresh = await call('POST /auth/login/code', { account: '13912345678', code })
  expect(fresh.body).toMatchObject({ is_new_user: true, token: expect.any(String) })
})

test('the second factor takes each authenticator code once', async () => {
  const call = apiClient(platform)
  const { name, password, userId } = accounts.secondFactor
  // Each attempt gets a new challenge. Otherwise the second refusal could come from a used
  // challenge instead of the used code.
  const challenge = async () =>
    (await call('POST /auth/login/password', { account: name, password })).body.mfa_challenge
  const code = platform.controls.totpCode(userId)
  const first = await call('POST /auth/mfa/verify', { challenge: await challenge(), code })
  expect(first.body).toMatchObject({ token: expect.any(String) })
  expect((await call('POST /auth/mfa/verify', { challenge: await challenge(), code })).status).toBe(400)
})

test('a second client has to name the first one to take over, which ends the first', async () => {
  const first = await enter(platform, accounts.usual)
  const socket = connect(platform, first)
  // Waits until the first client's connection is ready, so that the takeover has an open socket to
  // close.
  await expect.poll(() => socket.of('ctl.ready')).toHaveLength(1)

  const second = await enter(platform, accounts.usual)
  expect(second.online).toMatchObject({ status: 409, body: { error: { code: 'client_online_conflict' } } })
  const expected = second.online.body.error?.fields.expected
  // The conflict names the first client by a hash of its token and id. The second client can send
  // that back without learning the token.
  expect(expected).toBe(createHash('sha256').update(`${first.token}:${first.onlineId}`).digest('hex'))
  expect((await second.call('POST /auth/client-online', { id: second.onlineId, expected })).status).toBe(200)

  expect((await socket.closed).code).toBe(4001)
  expect(await first.call('GET /me')).toMatchObject({
    status: 401,
    body: { error: { code: 'client_offline' } },
  })
  expect((await second.call('GET /me')).status).toBe(200)
})

test('a protected action asks for a proof once and happens when its verification is named', async () => {
  const { call } = await enter(platform, accounts.usual)
  const change = (headers = {}) => call('PUT /me/password', { password: 'another-1' }, headers)
  const refused = await change()
  expect(refused).toMatchObject({ status: 403, body: { error: { code: 'sudo_required' } } })
  // The refusal itself opens the verification and gives its id in a header. The repeated request
  // has to carry it.
  const session = { 'X-Verification-Session': refused.headers.get('x-verification-session') ?? '' }

  await call('POST /me/sudo/code', { channel: 'phone' })
  const wrong = await call('POST /me/sudo/verify', { channel: 'phone', code: '000000' })
  expect(wrong.status).toBe(400)
  // Naming the verification is not enough while it is unproven: after a wrong code the same
  // request is still refused.
  expect((await change(session)).status).toBe(403)
  await call('POST /me/sudo/verify', { channel: 'phone', code: accounts.usual.code })
  expect((await change(session)).status).toBe(200)
  // This call names no verification and still succeeds, so the earlier proof also covers later
  // changes by this client.
  expect((await change()).status).toBe(200)
})

test('an account without any channel proves itself by password and binds an authenticator', async () => {
  const { call } = await enter(platform, accounts.guest)
  const refused = await call('POST /me/mfa/totp/start')
  expect(refused.body).toMatchObject({ error: { code: 'verification_bootstrap_required' } })
  // The same request is refused before this step and accepted after it, so the password alone
  // makes the difference.
  await call('POST /me/verification/bootstrap', { password: accounts.guest.password })
  expect((await call('POST /me/mfa/totp/start')).body).toMatchObject({ secret: expect.any(String) })
})

test('a phone signs a desktop in', async () => {
  const call = apiClient(platform)
  const { id, secret } = (await call('POST /auth/qr/desktop', {})).body as { id: string; secret: string }
  // The desktop polls with its secret, while the phone's side acts by id. The status goes from
  // pending to scanned to done, and the login belongs to the account that approved.
  const poll = async () => (await call(`POST /auth/qr/${id}/poll`, { secret })).body
  expect(await poll()).toMatchObject({ status: 'pending' })
  platform.controls.qr.scan(id)
  expect(await poll()).toMatchObject({ status: 'scanned', phone: { platform: 'android' } })
  platform.controls.qr.approve(id, accounts.other.userId)
  expect(await poll()).toMatchObject({
    status: 'done',
    login: { me: { user: { id: accounts.other.userId } } },
  })
})

/** Solves a challenge as the captcha widget does: finds numbers whose hashes begin with the given texts. */
function solve(token: string, { c, s, d }: { c: number; s: number; d: number }): number[] {
  // Expands a seed into hex digits: it hashes the seed to 32 bits, then scrambles that state for
  // each further piece. The result has to match the server's digit for digit, or no solution is
  // accepted.
  const stream = (seed: string, length: number) => {
    let state = 2_166_136_261
    for (const char of seed) {
      state ^= char.charCodeAt(0)
      // The shifts add up to a multiplication by 16,777,619. The sum can outgrow 32 bits; the next
      // XOR, or the shift by 0 before the loop below, cuts it back.
      state += (state << 1) + (state << 4) + (state << 7) + (state << 8) + (state << 24)
    }
    let text = ''
    // Each round adds eight digits, padded so that leading zeros aren't lost. For a length of 20,
    // three rounds give 24 digits and the last four are cut off.
    for (state >>>= 0; text.length < length; text += (state >>> 0).toString(16).padStart(8, '0')) {
      state ^= state << 13
      state ^= state >>> 17
      state ^= state << 5
    }
    return text.slice(0, length)
  }
  return Array.from({ length: c }, (_, index) => {
    // Puzzles count from 1. For a token "t", the first takes its salt from "t1" and its target
    // from "t1d".
    const [salt, target] = [stream(`${token}${index + 1}`, s), stream(`${token}${index + 1}d`, d)]
    let number = 0
    // Each further digit in the target makes the search about 16 times longer; four digits take
    // some 65,000 hashes on average.
    while (!createHash('sha256').update(`${salt}${number}`).digest('hex').startsWith(target)) number++
    return number
  })
}

test('with the captcha on, a code is sent only for a fresh proof of work', async () => {
  platform.controls.requireCaptcha(true)
  const call = apiClient(platform)
  const { endpoint } = (await call('GET /public/captcha')).body
  const post = async (path: string, body: unknown) => {
    const headers = { 'Content-Type': 'application/json' }
    return (await fetch(`${endpoint}${path}`, { method: 'POST', headers, body: JSON.stringify(body) })).json()
  }
  const { token, challenge } = await post('challenge', {})
  // The solutions are exchanged for a second token, and that one goes with the request for a code.
  const proof = await post('redeem', { token, solutions: solve(token, challenge) })
  const send = (captcha_token?: string) =>
    call('POST /auth/login-code', { account: accounts.usual.name, captcha_token })
  expect(await send()).toMatchObject({ status: 400, body: { error: { code: 'captcha_required' } } })
  expect((await send(proof.token)).status).toBe(200)
  // The same proof is refused the second time, so each code needs new work.
  expect((await send(proof.token)).status).toBe(400)
})
