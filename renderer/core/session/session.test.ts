import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
// Imported here so that the module is compiled before the tests: on a busy machine that takes seconds.
import '../api/sign-in'
import type * as Request from '../request'
import type * as Session from '.'

type Reply = { status?: number; body?: unknown } | 'hang' | 'unreachable'
const me = {
  user: { id: 7, nickname: '小七', avatar_url: '' },
  clubs: [{ id: 3, subscribed: true }],
  active_room: null,
}

/** The server's answers by method and path, and the requests that it received. */
let answers: Record<string, Reply>
let sent: { call: string; headers: Headers; body: any }[]
let machine: { session: { id: string; token: string } | null; resume: string | null; prefs: any }
let request: typeof Request
let session: typeof Session
let connectSocket: () => void

const calls = () => sent.map(({ call }) => call)
const sentTo = (call: string) => sent.find((request) => request.call === call)!

async function serve(url: string, { method = 'GET', headers, body, signal }: RequestInit) {
  const call = `${method} ${new URL(url, 'https://x').pathname.replace('/api/v1', '')}`
  sent.push({ call, headers: new Headers(headers), body: body && JSON.parse(body as string) })
  const reply = answers[call] ?? {}
  if (reply === 'unreachable') throw new TypeError('Failed to fetch')
  if (reply === 'hang')
    return new Promise((_resolve, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
  return new Response(JSON.stringify(reply.body ?? {}), { status: reply.status ?? 200 })
}

beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  answers = { 'GET /me': { body: me } }
  sent = []
  machine = { session: null, resume: null, prefs: { accounts: [], token: null } }
  vi.stubGlobal('fetch', vi.fn(serve))
  vi.stubGlobal(
    'WebSocket',
    class {
      close = () => sent.push({ call: 'close socket', headers: new Headers(), body: undefined })
    },
  )
  vi.stubGlobal('vostrala', {
    app: {
      info: async () => ({ overlayBackends: ['zivevu'], version: '1', deviceId: 'd' }),
      getOnlineSession: async () => machine.session,
      getOnlineResume: async () => machine.resume,
      setOnlineSession: async () => 1,
      diagnosticEvent: () => {},
    },
    prefs: {
      get: async () => machine.prefs,
      set: async (patch: object) => Object.assign(machine.prefs, patch),
    },
    peopleCache: { get: async () => ({ people: [] }), set: async () => {} },
  })
  request = await import('../request')
  session = await import('.')
  connectSocket = (await import('../socket')).connectSocket
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

async function signIn() {
  await session.finishLogin({ token: 'token-7', me })
  await session.enterOnlineSession('online-1')
}

test('a restarted page goes on with the session that the machine kept, and asks for it once', async () => {
  machine.session = { id: 'online-1', token: 'token-7' }
  await Promise.all([session.ensureSession(), session.ensureSession()])
  expect(calls()).toEqual(['GET /me/identities', 'GET /me'])
  const { headers } = sentTo('GET /me')
  expect(headers.get('Authorization')).toBe('Bearer token-7')
  expect(headers.get('X-Client-Online')).toBe('online-1')
  expect(headers.get('X-Overlay-Backends')).toBe('zivevu')
  const { currentUser, myClubs, ready } = session.useSession()
  expect([currentUser.value?.id, myClubs.value[0]?.club_id, ready.value]).toEqual([7, 3, true])
})

test('unreadable saved accounts cost the chooser, not the session', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  machine.session = { id: 'online-1', token: 'token-7' }
  window.vostrala.prefs.get = () => Promise.reject(new Error('disk'))
  await session.ensureSession()
  expect(session.useSession().currentUser.value?.id).toBe(7)
})

test.each<[string, Reply]>([
  ['refuses the session', { status: 401 }],
  ['is in trouble', { status: 503 }],
  ['hangs', 'hang'],
])(
  'the page starts signed out, with nothing left of the session, when the server %s',
  async (_case, reply) => {
    machine.session = { id: 'online-1', token: 'token-7' }
    answers['GET /me/identities'] = reply
    void session.ensureSession()
    await vi.advanceTimersByTimeAsync(15_000)
    const { currentUser, ready } = session.useSession()
    expect([ready.value, currentUser.value]).toEqual([true, null])
    expect([request.getToken(), request.getClientOnlineId()]).toEqual([null, null])
  },
)

test('a restarted client signs the last account in again, unless the user had signed out', async () => {
  machine.resume = 'owner'
  machine.prefs = { token: 'token-7', accounts: [{ ...me.user, token: 'token-7' }] }
  await session.ensureSession()
  expect(session.useSession().currentUser.value?.id).toBe(7)
  expect(sentTo('POST /auth/client-online').body.expected).toBe('owner')
  await session.logout()
  expect(machine.prefs).toMatchObject({ token: null, accounts: [{ id: 7 }] })
})

test('where somebody else is online with the last account, the user chooses', async () => {
  machine.prefs = { token: 'token-7', accounts: [{ ...me.user, token: 'token-7' }] }
  answers['POST /auth/client-online'] = { status: 409, body: { error: { code: 'client_online_conflict' } } }
  await session.ensureSession()
  expect([session.useSession().currentUser.value, request.getToken()]).toEqual([null, null])
  expect(request.savedAccounts.value).toHaveLength(1)
})

test('a second factor comes before anything is stored', async () => {
  const outcome = await session.finishLogin({ mfa_required: true, mfa_challenge: 'c' })
  expect(outcome).toEqual({ isNew: false, mfaChallenge: 'c' })
  expect(request.getToken()).toBe(null)
  await expect(session.enterOnlineSession('online-1')).rejects.toThrow('请重新验证账号')
})

test.each([
  ['the value the caller takes over', 'taken', 'kept', 'taken'],
  ['the value kept from last time', undefined, 'kept', 'kept'],
  ['nothing', undefined, null, undefined],
])('entering expects %s', async (_case, expected, resume, sentValue) => {
  machine.resume = resume
  await session.finishLogin({ token: 'token-7', me })
  await session.enterOnlineSession('online-1', expected)
  expect(sentTo('POST /auth/client-online').body).toEqual({ id: 'online-1', expected: sentValue })
  expect(request.savedAccounts.value).toEqual([{ ...me.user, token: 'token-7' }])
})

test('a refused entry leaves the token for a takeover', async () => {
  answers['POST /auth/client-online'] = {
    status: 409,
    body: { error: { code: 'client_online_conflict', message: '', fields: { expected: 'owner' } } },
  }
  await expect(signIn()).rejects.toMatchObject({
    code: 'client_online_conflict',
    fields: { expected: 'owner' },
  })
  expect(request.getToken()).toBe('token-7')
})

test.each([
  ['ends the session that it had registered', 'token-7', null, 'DELETE /auth/client-online'],
  ['leaves an account alone that was chosen meanwhile', 'token-8', 'token-8', 'POST /auth/client-online'],
])('an entry that fails late %s', async (_case, chosen, token, lastCall) => {
  await session.finishLogin({ token: 'token-7', me })
  vi.mocked(fetch)
    .mockImplementationOnce(serve as never)
    .mockImplementationOnce(serve as never)
    .mockImplementationOnce(async () => {
      await request.setToken(chosen)
      return new Response('{}', { status: 403 })
    })
  await expect(session.enterOnlineSession('online-1')).rejects.toThrow()
  expect([request.getToken(), calls().at(-1)]).toEqual([token, lastCall])
})

test.each([
  ['POST /auth/login/password', null],
  ['GET /me', 'token-7'],
  ['POST /auth/client-online', 'token-7'],
])('a sign-in whose %s gets no answer gives the page back to the user', async (call, token) => {
  const { loginWithPassword } = await import('../api/sign-in')
  answers['POST /auth/login/password'] = { body: { token: 'token-7', me } }
  answers[call] = 'hang'
  const failure = loginWithPassword('name', 'secret')
    .then(() => session.enterOnlineSession('online-1'))
    .catch((error) => error.message)
  const ended = vi.fn()
  void failure.then(ended)
  await vi.advanceTimersByTimeAsync(29_000)
  expect(ended).not.toHaveBeenCalled()
  // `waitFor` would take a real second for each second of the page's fake time.
  for (let second = 0; second < 15 && !ended.mock.calls.length; second += 1) {
    await vi.advanceTimersByTimeAsync(1000)
    await crypto.subtle.digest('SHA-256', new Uint8Array())
  }
  expect([await failure, request.getToken()]).toEqual(['服务端没有及时响应，请重试', token])
})

/** Makes the server keep the account for the client that it has registered, even if that client got no answer. */
function holdAccount(trouble: (attempt: number, signal: AbortSignal) => unknown) {
  let owner: string | undefined
  let attempt = 0
  vi.mocked(fetch).mockImplementation(async (url, init) => {
    const reply = (await serve(url as string, init!)) as Response
    if (!String(url).endsWith('/auth/client-online')) return reply
    const { id, expected } = sent.at(-1)!.body
    attempt += 1
    if (owner && expected !== owner) {
      const error = { code: 'client_online_conflict', fields: { expected: owner } }
      return Response.json({ error }, { status: 409 })
    }
    owner = createHash('sha256').update(`token-7:${id}`).digest('hex')
    return ((await trouble(attempt, init!.signal!)) as Response | undefined) ?? reply
  })
}

test('a sign-in whose answer got lost takes itself for no other client, also at the next try', async () => {
  holdAccount((attempt) => (attempt <= 3 ? new Response('Gateway Timeout', { status: 504 }) : undefined))
  await session.finishLogin({ token: 'token-7', me })
  await expect(session.enterOnlineSession('online-1')).rejects.toMatchObject({ status: 504 })
  await session.enterOnlineSession('online-2')
  expect([request.getClientOnlineId(), session.useSession().currentUser.value?.id]).toEqual(['online-2', 7])
})

test('a sign-in that was given up while the server did it isn’t taken for another client either', async () => {
  holdAccount((attempt, signal) =>
    attempt === 1
      ? new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
      : undefined,
  )
  await session.finishLogin({ token: 'token-7', me })
  const givenUp = session.enterOnlineSession('online-1').catch(() => {})
  await vi.waitFor(() => expect(calls()).toContain('POST /auth/client-online'))
  request.signOutLocally()
  await givenUp
  await session.finishLogin({ token: 'token-7', me })
  await session.enterOnlineSession('online-2')
  expect(request.getClientOnlineId()).toBe('online-2')
})

test('an older answer about the user that arrives last undoes nothing, nor their own change', async () => {
  await signIn()
  const replies: ((body: object) => void)[] = []
  vi.mocked(fetch).mockImplementation(
    () => new Promise((resolve) => replies.push((body) => resolve(Response.json(body)))),
  )
  const member = (subscribed: boolean) => ({ ...me, clubs: [{ id: 3, subscribed }] })
  const asked = [session.refreshMe(), session.refreshMe()]
  await vi.waitFor(() => expect(replies).toHaveLength(2))
  session.changeUser({ avatar_url: 'new.png' })
  replies[1]!(member(true))
  await asked[1]
  replies[0]!(member(false))
  await asked[0]
  const { currentUser, myClubs } = session.useSession()
  expect([currentUser.value?.avatar_url, myClubs.value[0]?.subscribed]).toEqual(['new.png', true])
})

test.each<[string, Reply, string | undefined]>([
  ['agrees', {}, undefined],
  ['is in trouble', { status: 503 }, undefined],
  ['hangs', 'hang', undefined],
  ['is out of reach', 'unreachable', '网络连接失败，请检查网络后重试'],
  ['refuses', { status: 400, body: { error: { message: '不行' } } }, '不行'],
])('signing out within two seconds when the server %s', async (_case, reply, message) => {
  await signIn()
  connectSocket()
  answers['DELETE /auth/client-online'] = reply
  const failure = session.logout().then(
    () => undefined,
    (error) => error.message,
  )
  await vi.advanceTimersByTimeAsync(2000)
  // In the other order, the server would tell the user that they were signed in elsewhere.
  expect(calls().slice(-2)).toEqual(['close socket', 'DELETE /auth/client-online'])
  expect(request.getToken()).toBe(null)
  expect(session.useSession().currentUser.value).toBe(null)
  expect(await failure).toBe(message)
})

test('the server hears of the end when the main process has given back what it borrowed', async () => {
  await signIn()
  let giveBack!: (since: null) => void
  const { app } = window.vostrala
  vi.spyOn(app, 'setOnlineSession').mockReturnValueOnce(new Promise((resolve) => (giveBack = resolve)))
  const signingOut = session.logout()
  await vi.advanceTimersByTimeAsync(1000)
  expect(calls()).not.toContain('DELETE /auth/client-online')
  giveBack(null)
  await signingOut
  expect(calls()).toContain('DELETE /auth/client-online')
})

test('a refusal that overtakes the goodbye tells of no sign-in elsewhere; in the next session it does', async () => {
  await signIn()
  answers['DELETE /auth/client-online'] = 'hang'
  answers['GET /friends'] = { status: 401, body: { error: { code: 'client_offline' } } }
  const signingOut = session.logout()
  await expect(request.apiRequest('/friends')).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(2000)
  await signingOut
  expect([request.getToken(), request.sessionLostMessage.value]).toEqual([null, ''])
  expect(request.savedAccounts.value).toHaveLength(1)

  await signIn()
  await expect(request.apiRequest('/friends')).rejects.toThrow()
  expect(request.sessionLostMessage.value).toContain('账号已在其他客户端登录')
})

test('a reply without a user signs nobody out', async () => {
  await signIn()
  answers['GET /me'] = { body: { clubs: [] } }
  await expect(session.refreshMe()).rejects.toMatchObject({ code: 'invalid_response' })
  expect(session.useSession().currentUser.value?.id).toBe(7)
})

test('a user without a name or a picture has empty ones', async () => {
  answers['GET /me'] = { body: { user: { id: 7, nickname: null, avatar_url: null } } }
  await signIn()
  expect(session.useSession().currentUser.value).toMatchObject({ nickname: '', avatar_url: '' })
})

test('an answer for an earlier online session is dropped', async () => {
  await session.refreshMe()
  expect(sent).toEqual([])
  await signIn()
  answers['GET /me'] = { body: { user: { ...me.user, nickname: '旧名' } } }
  const late = session.refreshMe()
  await request.setClientOnlineId('online-2')
  await late
  expect(session.useSession().currentUser.value?.nickname).toBe('小七')
})
