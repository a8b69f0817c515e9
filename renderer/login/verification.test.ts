import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent } from 'vue'
import { featureFlags } from '../app/data'
import { openVerification, settleVerification } from '../app/request'
import { useVerificationModel, type VerificationModel } from './verification-model'

const phone = { kind: 'phone' as const, label: '138****0001' }
const totp = { kind: 'totp' as const, label: '已绑定的验证器' }

let calls: Record<string, ReturnType<typeof vi.fn>>
let model: VerificationModel
let owner: VueWrapper

beforeEach(() => {
  vi.useFakeTimers()
  calls = {
    status: vi.fn(async () => ({ channels: [phone] })),
    sendCode: vi.fn(async () => ({})),
    verify: vi.fn(async () => ({})),
    bootstrap: vi.fn(async () => ({})),
    startMFA: vi.fn(async () => ({ secret: 'KEY', uri: 'otpauth://x' })),
    confirmMFA: vi.fn(async () => ({ recovery_codes: ['A', 'B'] })),
  }
  const setup = () => {
    model = useVerificationModel(calls as never)
    return () => null
  }
  owner = mount(defineComponent(setup))
})
afterEach(() => {
  owner.unmount()
  featureFlags.totp_binding = false
  vi.useRealTimers()
})

/** What the request that was refused hears. */
function ask(bootstrap = false) {
  const heard = vi.fn()
  openVerification(bootstrap).then(
    () => heard('go on'),
    () => heard('cancelled'),
  )
  return heard
}

test('a code from a channel lets the request go on; codes come at most once a minute', async () => {
  const heard = ask()
  await flushPromises()
  await model.sendCode()
  await model.sendCode()
  expect(model.error).toBe('请一分钟后再获取验证码')
  expect(calls.sendCode).toHaveBeenCalledTimes(1)
  calls.verify!.mockRejectedValueOnce(new Error('验证码不正确'))
  model.code = '123456'
  await model.verify()
  expect([model.error, heard.mock.calls]).toEqual(['验证码不正确', []])
  await model.verify()
  await flushPromises()
  expect(calls.verify).toHaveBeenLastCalledWith({ channel: 'phone', code: '123456' })
  expect(heard).toHaveBeenCalledWith('go on')
})

test('an account without a channel binds an authenticator on the way', async () => {
  featureFlags.totp_binding = true
  calls.status!.mockResolvedValueOnce({ channels: [] }).mockResolvedValue({ channels: [totp] })
  const heard = ask()
  await flushPromises()
  expect(model.step).toBe('password')
  model.password = 'secret'
  await model.confirmPassword()
  expect([model.step, model.binding?.secret, model.password]).toEqual(['binding', 'KEY', ''])
  model.code = '111111'
  await model.confirmBinding()
  expect([model.step, model.recoveryCodes, model.channel, model.code]).toEqual([
    'channel',
    ['A', 'B'],
    'totp',
    '',
  ])
  expect(heard).not.toHaveBeenCalled()
})

test.each([
  ['the password is enough', true, 'password'],
  ['nothing can be offered', false, 'none'],
])('without a channel and without binding, %s', async (_case, bootstrap, step) => {
  calls.status!.mockResolvedValue({ channels: [] })
  const heard = ask(bootstrap)
  await flushPromises()
  expect(model.step).toBe(step)
  if (!bootstrap) return
  await model.confirmPassword()
  await flushPromises()
  expect(heard).toHaveBeenCalledWith('go on')
})

test('the user can leave a server that hangs, whose late answer then settles nothing', async () => {
  let answer = () => {}
  calls.verify!.mockReturnValue(new Promise<void>((resolve) => (answer = resolve)))
  const first = ask()
  await flushPromises()
  void model.verify()
  model.cancel()
  await flushPromises()
  expect(first).toHaveBeenCalledWith('cancelled')
  const second = ask()
  await flushPromises()
  answer()
  await flushPromises()
  expect([model.step, model.busy, second.mock.calls]).toEqual(['channel', false, []])
  settleVerification(false)
})
