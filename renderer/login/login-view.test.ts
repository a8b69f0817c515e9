import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createMemoryHistory, createRouter, RouterView, type Router } from 'vue-router'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import { loadSavedAccounts, signOutLocally } from '../core/request'
import { control, field, fill, press, recorded, settle, text } from './as-user.fixture'
import LoginView from './LoginView.vue'

type Reply = { status?: number; body?: unknown }
const user = { id: 7, nickname: '小七', avatar_url: '' }
const signedIn = { token: 'token-7', me: { user } }

/** The server's answers, by method and path. A list is answered in its order, then its last answer is repeated. */
let answers: Record<string, Reply | Reply[]>
let sent: { call: string; body: any }[]
let prefs: { accounts: unknown[]; token: string | null }
let page: VueWrapper
let router: Router

const sentTo = (call: string) => sent.filter((request) => request.call === call).map(({ body }) => body)

async function serve(url: string, { method = 'GET', body }: RequestInit) {
  const call = `${method} ${new URL(url, 'https://x').pathname.replace('/api/v1', '')}`
  sent.push({ call, body: body && JSON.parse(body as string) })
  const known = answers[call] ?? {}
  const reply = Array.isArray(known) ? (known.length > 1 ? known.shift()! : known[0]!) : known
  return new Response(JSON.stringify(reply.body ?? {}), { status: reply.status ?? 200 })
}

const refusal = (status: number, code: string, message: string, fields?: object) => ({
  status,
  body: { error: { code, message, fields } },
})

beforeEach(() => {
  vi.useFakeTimers()
  answers = {
    'GET /me': { body: { user, clubs: [] } },
    'GET /public/captcha': { body: { required: false } },
    'POST /auth/login/password': { body: signedIn },
  }
  sent = []
  prefs = { accounts: [], token: null }
  vi.stubGlobal('fetch', vi.fn(serve))
  vi.stubGlobal('vostrala', {
    app: {
      info: async () => ({ version: '1', deviceId: 'd' }),
      getOnlineSession: async () => null,
      getOnlineResume: async () => null,
      setOnlineSession: async () => 1,
      diagnosticEvent: () => {},
    },
    prefs: { get: async () => prefs, set: async (patch: object) => void Object.assign(prefs, patch) },
    peopleCache: { get: async () => ({ people: [] }), set: async () => {} },
  })
})
afterEach(() => {
  page.unmount()
  signOutLocally()
  diagnosticsVisible.value = false
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

async function open(path = '/login') {
  const blank = { render: () => null }
  router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/login', component: LoginView },
      { path: '/events', component: blank },
      { path: '/room/:id', component: blank },
    ],
  })
  await router.push(path)
  await loadSavedAccounts()
  page = mount(RouterView, { global: { plugins: [router] }, attachTo: document.body })
  await flushPromises()
}

async function typePassword() {
  await press('密码')
  await fill('账号', ' 13800000001 ')
  await fill('密码', 'secret-1')
}

async function signInByPassword() {
  await open()
  await typePassword()
  await press('我已阅读并同意')
  await press('登录')
}

test('the first account of this machine signs in by QR code', async () => {
  await open()
  answers['POST /auth/qr/desktop'] = { body: { id: 'q', secret: 's', url: 'https://x/q', expires_in: 120 } }
  answers['POST /auth/qr/q/poll'] = [
    { body: { status: 'pending' } },
    { body: { status: 'done', login: signedIn } },
  ]
  await press('扫码')
  await press('同意并继续')
  expect(recorded()).not.toContain('扫描此二维码')
  await vi.advanceTimersByTimeAsync(3200)
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/events'))
  expect(prefs).toMatchObject({ token: 'token-7', accounts: [{ nickname: '小七' }] })
})

test('the first account of this machine signs in by WeChat', async () => {
  diagnosticsVisible.value = true
  const items = [
    { provider: 'wechat', label: '微信', can_login: true },
    { provider: 'steam', label: 'Steam', can_login: false },
  ]
  answers['GET /public/oauth/providers'] = { body: { items } }
  answers['POST /auth/oauth/wechat/start'] = { body: { ticket_id: 't', qr_url: 'https://x/t.png' } }
  answers['GET /auth/oauth/ticket/t'] = [
    { body: { status: 'expired' } },
    { body: { status: 'done', login: signedIn } },
  ]
  await open()
  expect(text()).not.toContain('Steam登录')
  await press('微信登录')
  await press('同意并继续')
  expect(text()).toContain('等待微信扫码确认')
  expect(recorded()).not.toContain('t.png')
  await vi.advanceTimersByTimeAsync(2000)
  await press('重试')
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/events'))
})

test('a QR sign-in that can’t enter returns to the form and says why', async () => {
  answers['POST /auth/qr/desktop'] = { body: { id: 'q', url: 'https://x/q', expires_in: 120 } }
  answers['POST /auth/qr/q/poll'] = { body: { status: 'done', login: signedIn } }
  answers['GET /me'] = refusal(500, 'internal', '服务暂时不可用')
  await open()
  await press('扫码')
  await press('同意并继续')
  await vi.advanceTimersByTimeAsync(1500)
  await settle()
  expect(text()).toContain('服务暂时不可用')
  expect(text()).not.toContain('用手机扫码登录')
})

test.each([
  ['验证码', '13800000001', '验证码', '1234', true],
  ['验证码', 'a@b.cn', '验证码', '1234', true],
  ['验证码', '12800000001', '验证码', '1234', false],
  ['验证码', 'a@b', '验证码', '1234', false],
  ['验证码', 'a@b.cn', '验证码', '123', false],
  ['密码', '880007', '密码', ' 2345 ', true],
  ['密码', '880007', '密码', '12345', false],
  ['密码', '  ', '密码', '123456', false],
  ['验证器', '880007', '验证器动态码', '12345a', false],
])('under %s, "%s" with %s "%s" can be sent: %s', async (tab, account, label, secret, complete) => {
  diagnosticsVisible.value = true
  await open()
  await press(tab)
  await fill('账号', account)
  await fill(label, secret)
  expect(control(tab === '验证码' ? '登录 / 注册' : '登录').disabled).toBe(!complete)
})

test('a login stopped for the agreement goes on by itself, unless the user turns away', async () => {
  await open('/login?redirect=/room/5')
  await typePassword()
  await press('登录')
  expect(text()).toContain('登录前需要阅读并同意以下内容')
  await press('取消')
  expect(sentTo('POST /auth/login/password')).toEqual([])
  await press('登录')
  await press('同意并继续')
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/room/5'))
  expect(sentTo('POST /auth/login/password')).toMatchObject([
    { account: '13800000001', password: 'secret-1' },
  ])
})

const online = 'POST /auth/client-online'
const conflict = refusal(409, 'client_online_conflict', '账号已在线', { expected: 'owner-1' })

test('one attempt keeps its online id over the second factor and a takeover', async () => {
  answers['POST /auth/login/password'] = { body: { mfa_required: true, mfa_challenge: 'c-1' } }
  const wrong = refusal(400, 'code_invalid', '验证码不正确')
  answers['POST /auth/mfa/verify'] = [wrong, wrong, { body: signedIn }]
  answers[online] = [conflict, {}]
  await signInByPassword()
  await fill('验证码', '123456')
  await press('验证并登录')
  expect(text()).toContain('验证码不正确')
  expect(field('验证码').value).toBe('')
  await fill('验证码', '123465')
  control('验证并登录').click()
  // The user corrects the code before the server has answered.
  await fill('验证码', '654321')
  await settle()
  await press('验证并登录')
  expect(sentTo('POST /auth/mfa/verify').at(-1)).toEqual({ challenge: 'c-1', code: '654321' })
  expect(text()).toContain('账号已在其他客户端在线')

  await press('继续登录')
  expect(router.currentRoute.value.path).toBe('/events')
  const [first, second] = sentTo(online)
  expect(second).toEqual({ id: first.id, expected: 'owner-1' })
})

test('who leaves the other client alone is signed out and chooses again', async () => {
  answers[online] = conflict
  await signInByPassword()
  await press('取消')
  expect(text()).toContain('选择账号')
  expect(text()).toContain('小七')
  expect(router.currentRoute.value.path).toBe('/login')
  await press('切换账号')
  expect(text()).toContain('登录账号')
})

test('a takeover whose login was revoked meanwhile says so in its dialog', async () => {
  answers[online] = [conflict, refusal(401, 'session_revoked', '密码已修改，请重新登录')]
  await signInByPassword()
  await press('继续登录')
  expect(document.querySelector('dialog')?.textContent).toContain('密码已修改，请重新登录')
})

test('a second factor that took too long returns to the form and says so', async () => {
  answers['POST /auth/login/password'] = { body: { mfa_required: true, mfa_challenge: 'c-1' } }
  answers['POST /auth/mfa/verify'] = refusal(400, 'challenge_expired', '验证已超时，请重新登录')
  await signInByPassword()
  await fill('验证码', '123456')
  await press('验证并登录')
  expect(text()).toContain('登录账号')
  expect(text()).toContain('验证已超时，请重新登录')
})

test('who leaves the second factor is back at the saved accounts, which can be removed', async () => {
  prefs = { accounts: [{ ...user, token: 'saved' }], token: 'unknown' }
  answers['POST /auth/login/password'] = { body: { mfa_required: true, mfa_challenge: 'c-1' } }
  await open()
  await press('切换账号')
  await typePassword()
  await press('我已阅读并同意')
  await press('登录')
  await press('换个账号登录')
  await press('删除 上次登录的账号 的登录记录')
  await press('删除记录')
  expect(text()).not.toContain('上次登录的账号')
  expect(prefs).toMatchObject({ token: null, accounts: [{ token: 'saved' }] })
})

test("a saved account's preset avatar comes from our own files", async () => {
  prefs = { accounts: [{ ...user, avatar_url: 'https://cdn.test/penguin', token: 'saved' }], token: 'saved' }
  await open()
  expect(document.querySelector('.account img')?.getAttribute('src')).toMatch(/^\/.*penguin\.webp/)
})

test('a saved account whose login was revoked leaves the list, with one reason', async () => {
  prefs = {
    accounts: [
      { ...user, token: 'old' },
      { id: 8, nickname: '', avatar_url: '', token: 'b' },
    ],
    token: 'old',
  }
  answers['GET /me'] = refusal(401, 'session_revoked', '密码已修改，请重新登录')
  await open()
  await press('小七')
  await vi.waitFor(() => expect(text()).not.toContain('小七'))
  expect(text()).toContain('账号 8')
  expect(text().split('密码已修改，请重新登录')).toHaveLength(2)
})

test.each([
  ['旧名', [{ ...user, nickname: '旧名', token: 'token-7' }]],
  ['上次登录的账号', []],
])('the spinner stays with %s while it enters, also when another is pressed', async (name, saved) => {
  prefs = {
    token: 'token-7',
    accounts: [{ id: 8, nickname: '小八', avatar_url: '', token: 'token-8' }, ...saved],
  }
  vi.mocked(fetch).mockImplementation((url, init) =>
    String(url).endsWith('/auth/client-online') ? new Promise(() => {}) : serve(String(url), init!),
  )
  await open()
  await press(name)
  await vi.waitFor(() => expect(text()).toContain('小七'))
  await press('小八')
  expect(page.findAll('.account[aria-busy]').map((row) => row.get('.name').text())).toEqual(['小七'])
})

test.each([
  [7, '/room/5'],
  [8, '/events'],
])('the page that account %i was signed out from opens to that account alone', async (account, path) => {
  await open(`/login?redirect=/room/5&account=${account}`)
  await typePassword()
  await press('我已阅读并同意')
  await press('登录')
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe(path))
})

test('a room that turns the user away leaves them on the start page, not at the login', async () => {
  await open('/login?redirect=/room/5')
  router.beforeEach((to) => to.path !== '/room/5')
  await typePassword()
  await press('我已阅读并同意')
  await press('登录')
  expect(router.currentRoute.value.path).toBe('/events')
})

test('a code can be sent again after a minute', async () => {
  answers['POST /auth/login-code'] = { body: { debug_code: '100111' } }
  await open()
  await press('获取验证码')
  await fill('账号', '13800000001')
  await press('获取验证码')
  expect(text()).toContain('测试环境验证码：100111')
  expect(document.activeElement).toBe(field('验证码'))
  await press('60 秒')
  await vi.advanceTimersByTimeAsync(59_000)
  await press('1 秒')
  expect(sentTo('POST /auth/login-code')).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1000)
  await press('获取验证码')
  expect(sentTo('POST /auth/login-code')).toHaveLength(2)
})

test('the authenticator is offered while diagnosing, and left with it once nothing runs', async () => {
  diagnosticsVisible.value = true
  answers['POST /auth/login/code'] = refusal(400, 'code_invalid', '账号或动态码不正确')
  await open()
  await press('验证器')
  await fill('账号', '小七')
  await fill('验证器动态码', '123456')
  await press('我已阅读并同意')
  control('登录').click()
  diagnosticsVisible.value = false
  await nextTick()
  expect(text()).toContain('验证器动态码')
  await flushPromises()
  expect(sentTo('POST /auth/login/code')).toMatchObject([{ account: '小七', method: 'totp' }])
  expect(text()).not.toContain('验证器动态码')
})
