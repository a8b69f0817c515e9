import { ApiError } from '@vostrala/api/error'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import {
  apiClient,
  apiRequest,
  getToken,
  loadSavedAccounts,
  onHarvest,
  onTokenChange,
  openVerification,
  removeSavedAccount,
  saveAccount,
  savedAccounts,
  sessionLostMessage,
  setClientOnlineId,
  setOverlayBackends,
  settleVerification,
  setToken,
  signOutLocally,
  typedRequest,
  verificationBootstrapNeeded,
  verificationOpen,
} from '.'

const json = (body: unknown, status = 200, headers: Record<string, string> = {}) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status, headers })
const refusal = (status: number, code: string, message = '不行', headers = {}) =>
  json({ error: { code, message } }, status, headers)

const server = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()
const harvest = vi.fn()
const reset = vi.fn()
onHarvest(harvest)
onTokenChange(reset)

const account = (id: number, token: string) => ({ id, nickname: `玩家${id}`, avatar_url: '', token })
let prefs: { token: string | null; accounts: ReturnType<typeof account>[] }
const sentHeaders = (call = 0) => server.mock.calls[call]![1].headers as Record<string, string>

beforeEach(async () => {
  vi.useRealTimers()
  reset.mockReset()
  prefs = { token: null, accounts: [] }
  vi.stubGlobal('fetch', server)
  window.vostrala = {
    prefs: { get: async () => ({ ...prefs }), set: async (patch: object) => Object.assign(prefs, patch) },
    app: { setOnlineSession: async () => 1000, diagnosticEvent: () => {} },
  } as unknown as typeof window.vostrala
  signOutLocally()
  await loadSavedAccounts()
  await setToken('A')
  server.mockReset().mockImplementation(async () => json({ ok: true }))
  harvest.mockReset()
  reset.mockClear()
})

test('a request carries its query, its body and who asks', async () => {
  await setClientOnlineId('online-1')
  setOverlayBackends(['zivevu', 'other'])
  const query = { none: undefined, nothing: null, empty: '', zero: 0, off: false, name: '车 门' }
  await apiRequest('/rooms', { query })
  await apiClient.post('/rooms', { title: 'x' })

  expect(server.mock.calls[0]![0]).toMatch(/\/api\/v1\/rooms\?zero=0&off=false&name=%E8%BD%A6\+%E9%97%A8$/)
  expect(sentHeaders(0)).toEqual({
    Accept: 'application/json',
    Authorization: 'Bearer A',
    'X-Client-Online': 'online-1',
    'X-Overlay-Backends': 'zivevu,other',
  })
  expect(sentHeaders(1)).toMatchObject({ 'Content-Type': 'application/json' })
  expect(server.mock.calls[1]![1].body).toBe('{"title":"x"}')
  setOverlayBackends([])
})

test.each(['\u202e', '\\u202e'])('a title with a "%s" turns no words after it', async (sign) => {
  server.mockResolvedValue(json(`{"items":[{"title":"甲${sign}乙","notice":"${sign}"}]}`))
  expect(await apiRequest('/rooms')).toEqual({ items: [{ title: '甲乙', notice: '\u202e' }] })
})

test('a name in which nothing can be seen counts as none; the signs inside an emoji stay', async () => {
  const names = ['\u3164', '\\u200b', '\u2800 \u200e', '👨‍👩‍👧 ❤️']
  server.mockResolvedValue(json(`[${names.map((name) => `{"nickname":"${name}"}`)}]`))
  expect(await apiRequest('/players')).toEqual(['', '', '', '👨‍👩‍👧 ❤️'].map((nickname) => ({ nickname })))
})

describe('a change of account', () => {
  test('ends what is on its way, before the new token is held', async () => {
    // This server answers although the request was aborted. The answer must be dropped.
    let answer = (_reply: Response) => {}
    server.mockImplementation(() => new Promise((resolve) => (answer = resolve)))
    const running = apiRequest('/me')
    reset.mockImplementation(getToken)

    await setToken('B')
    answer(json({ user: { id: 1 } }))

    await expect(running).rejects.toMatchObject({ name: 'AbortError', message: '账号已切换' })
    expect(server.mock.calls[0]![1].signal!.aborted).toBe(true)
    expect(reset.mock.results.map(({ value }) => value)).toEqual(['A'])
    expect(harvest).not.toHaveBeenCalled()
    expect([getToken(), prefs.token]).toEqual(['B', 'B'])
  })

  test('to the same token is none', async () => {
    const running = apiRequest('/me')
    await setToken('A')
    await expect(running).resolves.toEqual({ ok: true })
    expect(reset).not.toHaveBeenCalled()
  })

  test('goes through although a feature fails to forget the old account', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    reset.mockImplementation(() => {
      throw new Error('stuck')
    })
    signOutLocally('再见')
    expect([getToken(), sessionLostMessage.value]).toEqual([null, '再见'])
  })
})

test('a throttled call fails at once until its time has come, others go out', async () => {
  vi.useFakeTimers()
  server.mockImplementation(async () => refusal(429, 'slow_down', '慢一点', { 'Retry-After': '30' }))
  const first = await apiRequest('/rooms').catch((error) => error)
  expect(first).toMatchObject({ status: 429, code: 'slow_down', retryAt: Date.now() + 30_000 })

  server.mockImplementation(async () => json({ ok: true }))
  await expect(apiRequest('/rooms')).rejects.toBe(first)
  await apiRequest('/rooms', { method: 'POST' })
  expect(server).toHaveBeenCalledTimes(2)

  vi.advanceTimersByTime(30_000)
  await expect(apiRequest('/rooms')).resolves.toEqual({ ok: true })

  const released = [() => setToken('B'), () => vi.setSystemTime(Date.now() - 3_600_000)]
  for (const release of released) {
    server.mockImplementationOnce(async () => refusal(503, 'down', '', { 'Retry-After': '60' }))
    await apiRequest('/rooms').catch(() => {})
    await release()
    await expect(apiRequest('/rooms')).resolves.toEqual({ ok: true })
  }
})

test.each([
  [503, 'Sun, 01 Mar 2026 12:00:20 GMT', 20_000],
  [429, '172800', 86_400_000],
  [429, 'Sun, 01 Mar 2026 11:00:00 GMT', 0],
  [429, 'soon', 0],
  [500, '30', 0],
])('status %i with Retry-After "%s" holds the call back for %i ms', async (status, header, wait) => {
  vi.useFakeTimers({ now: Date.parse('2026-03-01T12:00:00Z') })
  server.mockImplementationOnce(async () => refusal(status, 'busy', '', { 'Retry-After': header }))
  const { retryAt } = (await apiRequest('/rooms').catch((error) => error)) as ApiError
  expect(Math.max(retryAt - Date.now(), 0)).toBe(wait)
  await apiRequest('/rooms').catch(() => {})
  expect(server).toHaveBeenCalledTimes(wait > 0 ? 1 : 2)
})

test('a broken network is told in words that the user can read', async () => {
  server.mockRejectedValue(new TypeError('Failed to fetch'))
  await expect(apiRequest('/rooms')).rejects.toThrow('网络连接失败，请检查网络后重试')
})

test('a silent server is given up; a slow line gets its whole answer', async () => {
  vi.useFakeTimers()
  let line!: ReadableStreamDefaultController<Uint8Array>
  server.mockImplementation(async (url, { signal }) => {
    if (url.endsWith('/slow')) {
      await new Promise((resolve) => setTimeout(resolve, 25_000))
      return new Response(new ReadableStream({ start: (one) => void (line = one) }))
    }
    return new Promise((_, reject) =>
      signal!.addEventListener('abort', () => reject(signal!.reason as Error)),
    )
  })
  const slow = apiRequest('/slow')
  const ended: string[] = []
  apiRequest('/silent').catch((error: Error) => ended.push(`silent: ${error.message}`))
  apiRequest('/farewell', { limitMs: 2000 }).catch((error: Error) => ended.push(`farewell: ${error.message}`))

  await vi.advanceTimersByTimeAsync(25_000)
  expect(ended).toEqual(['farewell: 服务端没有及时响应，请重试'])
  for (const part of ['{"rooms"', ':', '[7]', '}']) {
    await vi.advanceTimersByTimeAsync(25_000)
    line.enqueue(new TextEncoder().encode(part))
  }
  line.close()
  expect(await slow).toEqual({ rooms: [7] })
  expect(ended[1]).toBe('silent: 服务端没有及时响应，请重试')
})

test('what was read is as old as its request, what a change answers as young as its arrival', async () => {
  vi.useFakeTimers({ now: 1000 })
  server.mockImplementationOnce(async () => (vi.setSystemTime(5000), json('')))
  expect(await apiRequest('/rooms')).toEqual({})
  server.mockImplementationOnce(async () => (vi.setSystemTime(9000), json({ id: 1 })))
  await apiRequest('/me', { method: 'PATCH' })
  server.mockResolvedValueOnce(new Response(null, { status: 204 }))
  expect(await apiRequest('/rooms')).toBeUndefined()
  expect(harvest.mock.calls).toEqual([
    [{}, 1000],
    [{ id: 1 }, 9000],
  ])
})

test('diagnostics hear how each call went, and of its path only the kind', async () => {
  const diagnosticEvent = vi.spyOn(window.vostrala.app, 'diagnosticEvent')
  server.mockResolvedValueOnce(json({}, 200, { 'X-Request-Id': 'r-1' }))
  await apiRequest('/rooms/7/net/lease')
  server.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await apiRequest('/auth/login-code').catch(() => {})
  const ended = apiRequest('/rooms/7/teams').catch(() => {})
  await setToken('B')
  await ended
  expect(diagnosticEvent.mock.calls.flat()).toMatchObject([
    { kind: 'http', route: 'lease', request_id: 'r-1', status: 200, outcome: 'response' },
    { route: 'login', status: null, outcome: 'network_error' },
    { route: 'other', status: null, outcome: 'aborted' },
  ])
})

describe('step-up verification', () => {
  const ask = (code = 'sudo_required') => refusal(403, code, '先验证', { 'X-Verification-Session': 'v-1' })

  test('asks once for all who were refused, and each goes out once more', async () => {
    server.mockImplementation(async (_url, { headers }) =>
      'X-Verification-Session' in (headers as object)
        ? json({ done: true })
        : ask('verification_bootstrap_required'),
    )
    const calls = [apiRequest('/me/password', { method: 'PUT' }), apiRequest('/me/mfa')]
    await vi.waitFor(() => expect(verificationOpen.value).toBe(true))
    calls.push(openVerification(false).then(() => ({ done: true })))
    expect(verificationBootstrapNeeded.value).toBe(true)
    await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(2))
    settleVerification(true)
    await expect(Promise.all(calls)).resolves.toEqual(calls.map(() => ({ done: true })))
    expect(verificationOpen.value).toBe(false)
  })

  test('a second refusal is an ordinary failure', async () => {
    server.mockImplementation(async () => ask())
    const call = apiRequest('/me/password', { method: 'PUT' })
    await vi.waitFor(() => expect(verificationOpen.value).toBe(true))
    settleVerification(true)
    await expect(call).rejects.toMatchObject({ code: 'sudo_required', message: '先验证' })
    expect(server).toHaveBeenCalledTimes(2)
  })

  test.each([
    ['cancelled', () => settleVerification(false), '已取消身份验证，操作未执行'],
    ['ended by a sign-out', () => signOutLocally(), '已取消身份验证，操作未执行'],
  ])('%s, the call fails', async (_case, end, message) => {
    server.mockImplementation(async () => ask())
    const call = apiRequest('/me/password', { method: 'PUT' })
    const outcome = expect(call).rejects.toThrow(message)
    await vi.waitFor(() => expect(verificationOpen.value).toBe(true))
    end()
    await outcome
    expect(server).toHaveBeenCalledOnce()
  })

  test("the verification's own calls never ask", async () => {
    server.mockImplementation(async () => ask())
    await expect(apiRequest('/me/sudo/verify', { method: 'POST' })).rejects.toBeInstanceOf(ApiError)
    expect(verificationOpen.value).toBe(false)
  })
})

test.each([
  ['revoked', 401, 'session_revoked', '你已被请出', '你已被请出', true],
  ['revoked without a word', 401, 'session_revoked', '', '该账号的登录凭据已过期，请重新验证身份。', true],
  ['unknown token', 401, 'unauthorized', '没有权限', '该账号的登录凭据已过期，请重新验证身份。', true],
  [
    'online elsewhere',
    401,
    'client_offline',
    '',
    '账号已在其他客户端登录或在线状态已过期，请重新选择账号进入。',
    false,
  ],
])('%s: signed out, the user reads why', async (_case, status, code, message, shown, forgotten) => {
  await saveAccount(account(1, 'A'))
  server.mockImplementation(async () => refusal(status, code, message))
  await expect(apiRequest('/me')).rejects.toMatchObject({ status, code })
  expect([getToken(), sessionLostMessage.value]).toEqual([null, shown])
  await vi.waitFor(() => expect(savedAccounts.value).toHaveLength(forgotten ? 0 : 1))
  expect(prefs.token).toBe(forgotten ? null : 'A')
})

test.each([
  ['no JSON', json('<html>'), { code: 'invalid_response', message: '接口响应缺少数据' }],
  ['no data', json(null), { code: 'invalid_response', message: '接口响应缺少数据' }],
  ['a failure without JSON', json("I'm a teapot", 418), { code: 'unknown', message: '请求失败（HTTP 418）' }],
  [
    "a gateway's page in the server's place",
    json('504 Gateway Time-out', 504),
    { code: 'unknown', message: '服务端没有及时响应，请重试' },
  ],
  [
    'a failure of other types',
    json({ error: { code: 7, message: [] } }, 400),
    { code: 'unknown', status: 400 },
  ],
  [
    'fields that are no texts',
    json({ error: { code: 'bad', message: '', fields: { name: '太短', age: 3 } } }, 422),
    { code: 'bad', message: '', fields: undefined },
  ],
])('a reply with %s', async (_case, reply, failure) => {
  server.mockResolvedValue(reply)
  await expect(typedRequest({ method: 'GET', path: '/me' })).rejects.toMatchObject(failure)
  expect(getToken()).toBe('A')
})

test('an upload learns of a lost session like any call; a picture that is refused signs nobody out', async () => {
  server.mockImplementation(async () => refusal(401, 'unauthorized'))
  await expect(apiClient.blob('/messages/1/image')).rejects.toMatchObject({ status: 401 })
  expect(getToken()).toBe('A')
  await expect(apiClient.upload('/me/avatar', new FormData())).rejects.toMatchObject({ status: 401 })
  expect(getToken()).toBeNull()
  expect(sentHeaders(1)).toEqual({ Accept: 'application/json', Authorization: 'Bearer A' })
})

describe('saved accounts', () => {
  test('a stored token without an account gets a row of its own', async () => {
    prefs = { token: 'old', accounts: [account(2, 'B')] }
    await loadSavedAccounts()
    expect(savedAccounts.value.map(({ id, nickname }) => [id, nickname])).toEqual([
      [0, '上次登录的账号'],
      [2, '玩家2'],
    ])
  })

  test('an account saved while another is removed stays', async () => {
    prefs = { token: 'B', accounts: [account(1, 'A'), account(2, 'B')] }
    await loadSavedAccounts()
    const removing = removeSavedAccount('B')
    await saveAccount(account(3, 'C'))
    await removing
    expect(savedAccounts.value.map(({ id }) => id)).toEqual([3, 1])
    expect(prefs.token).toBeNull()
  })

  test('a save does not bring back the account whose removal is being written', async () => {
    prefs = { token: null, accounts: [account(1, 'A'), account(2, 'B')] }
    await loadSavedAccounts()
    const { set } = window.vostrala.prefs
    window.vostrala.prefs.set = async (patch) => {
      window.vostrala.prefs.set = set
      const reply = await set(patch)
      await saveAccount(account(3, 'C'))
      return reply
    }
    await removeSavedAccount('B')
    expect(prefs.accounts).toEqual([account(3, 'C'), account(1, 'A')])
  })
})
