import { ApiError } from '@vostrala/api/error'
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { featureFlags, installDataLayer } from '../../core/data'
import { openVerification, settleVerification } from '../../core/request'
import { control, field, fill, press, recorded, settle, text } from '../as-user.fixture'
import VerificationDialog from './VerificationDialog.vue'
// The form is imported in advance: it is large, and loading it would take up the time limit of the first test.
import './VerificationForm.vue'

const phone = { kind: 'phone', label: '138****0001' }
const totp = { kind: 'totp', label: '已绑定的验证器' }

const server = () => ({
  status: vi.fn().mockResolvedValue({ channels: [phone] }),
  sendCode: vi.fn().mockResolvedValue({}),
  verify: vi.fn().mockResolvedValue({}),
  bootstrap: vi.fn().mockResolvedValue({}),
  startMFA: vi.fn().mockResolvedValue({ secret: 'KEY', uri: 'otpauth://x' }),
  confirmMFA: vi.fn().mockResolvedValue({ recovery_codes: ['A-1', 'B-2'] }),
})
let api: ReturnType<typeof server>
let dialog: VueWrapper

beforeEach(() => {
  vi.useFakeTimers()
  api = server()
  dialog = mount(VerificationDialog, {
    props: { api },
    attachTo: document.body,
    global: { plugins: [installDataLayer] },
  })
})
afterEach(() => {
  dialog.unmount()
  featureFlags.totp_binding = false
  vi.useRealTimers()
})

/** Opens a prompt as a refused request does. Returns a mock that is called with the result for this request. */
async function ask(bootstrap = false) {
  const heard = vi.fn()
  openVerification(bootstrap).then(
    () => heard('go on'),
    () => heard('cancelled'),
  )
  await settle()
  return heard
}

test('a code from a channel lets the request go on', async () => {
  const heard = await ask()
  await fill('验证码', '12345')
  expect(control('验证并继续').disabled).toBe(true)
  await fill('验证码', '123456')
  api.verify.mockRejectedValueOnce(new Error('验证码不正确'))
  await press('验证并继续')
  expect(text()).toContain('验证码不正确')
  expect(heard).not.toHaveBeenCalled()
  await press('验证并继续')
  expect(api.verify).toHaveBeenLastCalledWith({ channel: 'phone', code: '123456' })
  expect(heard).toHaveBeenCalledWith('go on')
})

test('a server that is silent about the channels can be asked again, and left', async () => {
  api.status.mockRejectedValueOnce(new Error('没有回答')).mockReturnValueOnce(new Promise(() => {}))
  const heard = await ask()
  expect(text()).toContain('没有回答')
  await press('重试')
  expect(text()).toContain('正在读取验证方式…')
  await press('取消')
  expect(heard).toHaveBeenCalledWith('cancelled')
})

test('a code whose answer got lost, and which the server takes for used up, has done its work', async () => {
  const refused = new ApiError(400, { error: { message: '验证码不正确' } })
  api.verify
    .mockRejectedValue(refused)
    .mockRejectedValueOnce(refused)
    .mockRejectedValueOnce(new ApiError(504))
  const heard = await ask()
  await fill('验证码', '123456')
  for (const told of ['验证码不正确', '服务端没有及时响应']) {
    await press('验证并继续')
    expect(text()).toContain(told)
  }
  await press('验证并继续')
  expect(heard).toHaveBeenCalledWith('go on')
})

test('codes come at most once a minute, however often the question is opened', async () => {
  const heard = await ask()
  await press('获取验证码')
  await press('取消')
  expect(heard).toHaveBeenCalledWith('cancelled')
  await ask()
  await press('获取验证码')
  expect(text()).toContain('请一分钟后再获取验证码')
  await vi.advanceTimersByTimeAsync(60_000)
  await press('获取验证码')
  expect(api.sendCode).toHaveBeenCalledTimes(2)
})

async function bindAuthenticator() {
  featureFlags.totp_binding = true
  const heard = await ask()
  await fill('当前密码', 'secret')
  await press('验证并继续绑定')
  expect(text()).toContain('KEY')
  expect(recorded()).not.toMatch(/KEY|otpauth/)
  await fill('验证器动态码', '111111')
  await press('确认绑定')
  return heard
}

test('an account without a channel binds an authenticator on the way', async () => {
  api.status.mockResolvedValueOnce({ channels: [] }).mockResolvedValue({ channels: [totp] })
  const heard = await bindAuthenticator()
  expect(text()).toContain('A-1 · B-2')
  expect(recorded()).not.toContain('A-1')
  expect(text()).not.toContain('获取验证码')
  expect(field('验证码').value).toBe('')
  expect(heard).not.toHaveBeenCalled()
})

test('new recovery codes are shown although the server fails right after giving them', async () => {
  api.status.mockResolvedValueOnce({ channels: [] }).mockRejectedValue(new Error('服务暂时不可用'))
  await bindAuthenticator()
  expect(text()).toContain('A-1 · B-2')
  expect(text()).toContain('服务暂时不可用')
  expect(text()).not.toContain('验证并继续绑定')
})

test('without a channel and without binding, only a question for the password can be answered', async () => {
  api.status.mockResolvedValue({ channels: [] })
  await ask()
  expect(text()).toContain('当前没有可用的验证方式，请联系客服恢复账号。')
  await press('取消')
  const heard = await ask(true)
  await fill('当前密码', 'secret')
  await press('验证并继续绑定')
  expect(heard).toHaveBeenCalledWith('go on')
})

test('an answer that comes after the account has changed settles no later question', async () => {
  let answer = () => {}
  api.verify.mockReturnValue(new Promise<void>((resolve) => (answer = resolve)))
  const first = await ask()
  await fill('验证码', '123456')
  await press('验证并继续')
  await press('取消')
  expect(first).not.toHaveBeenCalled()
  settleVerification(false)
  const second = await ask()
  answer()
  await settle()
  expect(second).not.toHaveBeenCalled()
  expect(field('验证码').value).toBe('')
})
