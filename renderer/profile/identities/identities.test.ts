/*
 * Mounts the identities card and its dialogs over one shared model and checks them through text,
 * form fields and recorded requests. Answers are set per test, and `held` keeps a reply back until
 * `give` releases it. Much of this concerns late replies: a dialog may have been closed and opened
 * again before the answer to its earlier form arrives.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { at, DAY, held, pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { featureFlags, refreshResources, useAccount } from '../../core/data'
import { diagnosticsVisible } from '../../core/diagnostics-mode'
import { formatDate } from '../../core/format'
import { field } from '../../login/as-user.fixture'
import { control, fill, press, recorded, text } from '../../membership/shop.fixture'
import { frameNotice, tooltip } from '../../ui'
import { useIdentitiesModel } from './identities-model'
import IdentitiesCard from './IdentitiesCard.vue'
import IdentityDialogs from './IdentityDialogs.vue'

let model: object
// Vitest moves this call above the imports. `model` is read when a component calls `useProfile`,
// so `show` can still fill it in later.
vi.mock('../personal/profile-model', () => ({ useProfile: () => model }))

const page = useServedPage(['sms', 'email', 'oauth', 'account_changes', 'totp_binding'])

const item = (provider: string, more = {}) => ({
  provider,
  label: `<${provider}>`,
  bound: true,
  nickname: '',
  bound_at: at(0),
  can_login: true,
  ...more,
})
/**
 * 90 minutes lie on the rounding edge: they are shown as 2 hours, whereas 89 minutes are shown as
 * 1.
 */
const steam = {
  linked: true,
  stale: false,
  public: true,
  game_count: 40,
  total_playtime_minutes: 90,
  games: [],
}

beforeEach(() => {
  diagnosticsVisible.value = true
  // With a phone number on the account, the phone form replaces the number instead of binding a
  // first one.
  Object.assign(useAccount().currentUser!, { phone: '13800000001', created_at: at(0) })
  Object.assign(page.answers, {
    'GET /me/identities': () => ({ items: [item('steam')], phone: '1', has_password: true }),
    'GET /me/mfa': () => ({ enabled: false }),
  })
})

const show = () =>
  page.show(
    defineComponent(() => {
      // Runs during setup, so that Vue ties the model's watchers to this component, and before the
      // children are rendered, which need the model.
      model = { ...useIdentitiesModel(), features: featureFlags, diagnosticsVisible, date: formatDate }
      return () => [h(IdentitiesCard), h(IdentityDialogs)]
    }),
    {},
    [{ install: (app) => app.directive('tooltip', tooltip) }],
  )
/**
 * All whitespace is removed, so the expected rows have no gaps, even around QQ.
 */
const rows = () => [...document.querySelectorAll('li')].map((row) => row.textContent.replaceAll(/\s+/g, ''))

test('each identity tells how it stands and what can be done about it', async () => {
  const items = [
    item('phone', { nickname: '138****0001', can_login: false }),
    item('email', { bound: false, can_login: false }),
    item('qq', { bound: false }),
    item('wechat', { nickname: '小满', can_login: false }),
    item('other', { bound_at: undefined }),
  ]
  page.answers['GET /me/identities'] = () => ({ items, phone: '1', has_password: false })
  await show()
  expect(rows().slice(0, 5)).toEqual([
    '<phone>不能用于登录138****0001换绑',
    '<email>未绑定去绑定',
    '<qq>绑定后可使用QQ登录去绑定',
    `<wechat>不能用于登录小满·${formatDate(at(0))}绑定`,
    '<other>已绑定',
  ])
  // The answer returns this same array, so the change arrives with the next reload. The phone's
  // date appears once it differs from the account's creation date.
  items[0]!.bound_at = at(DAY)
  diagnosticsVisible.value = false
  await refreshResources(['identities'])
  // With diagnostics hidden, the rows of qq and wechat are gone.
  expect(rows()).toEqual([
    `<phone>不能用于登录138****0001·${formatDate(at(DAY))}绑定换绑`,
    '<email>未绑定去绑定',
    '<other>已绑定',
    '登录密码设置后可以使用密码登录去设置',
    '手机端无缝语音开黑扫码登录',
  ])
})

test.each([
  ['refused', refusal('Steam 休息了'), 'Steam 休息了'],
  ['stale', () => ({ ...steam, stale: true }), '上次同步的数据（较早）： 40 款游戏、2 小时。'],
  ['private', () => ({ ...steam, public: false }), '设成了私密'],
  ['not linked', () => ({ ...steam, linked: false }), '暂无 Steam 信息。'],
])('a Steam library that is %s says so', async (_case, answer, words) => {
  page.answers['GET /me/steam/library'] = answer
  await show()
  // The library isn't requested until its row is pressed.
  expect(page.sent('GET /me/steam/library')).toEqual([])
  await press('<steam>')
  expect(text()).toContain(words)
})

test('of a large Steam library the first six games that can be played here are shown', async () => {
  // Every second game has a `game_code`, beginning with index 1. That gives 20 candidates, of
  // which the first six are 1, 3, 5, 7, 9 and 11.
  const games = Array.from({ length: 40 }, (_, index) => ({
    app_id: index,
    name: `游戏${index}`,
    game_code: index % 2 ? 'code' : '',
    playtime_minutes: 89,
  }))
  page.answers['GET /me/steam/library'] = () => ({ ...steam, games })
  await show()
  await press('<steam>')
  expect(rows().filter((row) => row.startsWith('游戏'))).toEqual(
    [1, 3, 5, 7, 9, 11].map((index) => `游戏${index}1小时`),
  )
})

test('a password form can be left while it is being sent, and a refusal is told outside the next one', async () => {
  const reply = held()
  page.answers['PUT /me/password'] = reply.answer
  await show()
  const enter = async (password: string, repeated = password) => {
    await fill('新密码', password)
    await fill('再输一次', repeated)
    // `requestSubmit` fires the form's submit event, which `submit` would skip.
    control('确认').closest('form')!.requestSubmit()
    await pass()
  }
  await press('修改')
  await enter('12345678', '12345679')
  expect(page.sent('PUT /me/password')).toEqual([])
  await enter(' 1234567 ')
  expect(page.sent('PUT /me/password')).toEqual([{ password: ' 1234567 ' }])

  await press('取消')
  await press('修改')
  // The new form is empty but can't be sent yet: `reset` leaves `busy` alone, as the first request
  // is still running.
  expect([field('新密码').value, control('确认').disabled]).toEqual(['', true])
  // This success belongs to the form that was left, so the open dialog must stay open for the next
  // entry.
  await reply.give({})
  await enter('12345678')
  await press('取消')
  await press('修改')
  await reply.give(refusal('密码太简单')())
  expect(field('新密码').value).toBe('')
  expect(text()).not.toContain('密码太简单')
  // The form that was refused is gone, so the reason appears outside the dialog, with the subject
  // in front.
  expect(frameNotice.current.value?.text).toBe('登录密码：密码太简单')

  await enter('12345678')
  // No reply is given this time. The dialog is still open, so the timeout is told inside it.
  await pass(60_000)
  expect(text()).toContain('服务端没有及时响应')
})

test('the answer to a code that a closed form had asked for says nothing in the next one', async () => {
  const reply = held()
  page.answers['GET /me/identities'] = () => ({ items: [item('phone')], phone: '1', has_password: true })
  page.answers['POST /auth/sms-code'] = reply.answer
  await show()
  const ask = async () => {
    await press('换绑')
    await fill('新手机号', '13900001234')
    await press('获取')
  }
  await ask()
  await press('取消')
  // A second request is possible while the first is open, because closing the dialog resets
  // `sending`.
  await ask()
  // Answers the first request. `sendCode` drops the reply, since its form is no longer the current
  // one.
  await reply.give({ debug_code: '111111' })
  expect(text()).not.toContain('111111')
  await reply.give({ debug_code: '222222' })
  page.answers['POST /auth/sms-code'] = refusal('发送太频繁')
  await press('获取')
  // The earlier code stays valid after a refusal, so its hint remains beside the error. The `s`
  // flag lets the dot match line breaks.
  expect(text()).toMatch(/222222.*发送太频繁/s)
  await fill('新手机号', '139')
  await press('获取')
  expect(text()).toContain('请先填写正确的手机号')
})

test('key and recovery codes of an authenticator are shown and never recorded', async () => {
  page.answers['POST /me/mfa/totp/start'] = () => ({ uri: 'otpauth://x', secret_formatted: 'KEY KEY' })
  page.answers['POST /me/mfa/totp/confirm'] = refusal('验证码不正确')
  await show()
  await press('去开启')
  await press('开启')
  const code = document.querySelector<HTMLInputElement>('dialog input')!
  code.value = '123456'
  // Setting `value` from a script fires no event, so it is dispatched by hand.
  code.dispatchEvent(new Event('input'))
  await pass()
  await press('确认绑定')
  // A wrong code leaves `mfaSetup` in place, so the key stays visible for another try.
  expect(text()).toMatch(/KEY KEY.*验证码不正确/s)
  expect(recorded()).not.toMatch(/KEY|otpauth/)

  page.answers['POST /me/mfa/totp/confirm'] = () => ({ recovery_codes: ['A-1', 'B-2'] })
  // `run` reloads this resource after the confirmation. The answer has to agree with the state
  // that `settle` has already shown.
  page.answers['GET /me/mfa'] = () => ({ enabled: true, recovery_remaining: 2 })
  await press('确认绑定')
  expect(text()).toMatch(/剩余恢复码 2 个.*A-1.*B-2/s)
  expect(recorded()).not.toContain('A-1')
  await press('我记好了')
  expect(text()).not.toContain('A-1')
})

test('an authenticator that was bound on the way to a refusal shows as bound', async () => {
  await show()
  await press('去开启')
  page.answers['POST /me/mfa/totp/start'] = refusal('已经绑定了验证器')
  // Set after the page has loaded, so the first answer still said that nothing was bound. The
  // reload that follows the refusal then brings `enabled`.
  page.answers['GET /me/mfa'] = () => ({ enabled: true })
  await press('开启')
  expect(text()).toContain('已绑定 · 剩余恢复码 0 个')
  // The watcher on `enabled` clears the error, because no setup is pending and the refusal is
  // outdated.
  expect(text()).not.toContain('已经绑定了验证器')
})
