/*
 * Walks through account recovery from start to finish, with a fake API and captcha passed in as
 * props. The steps build on each other: a refused code, the same code accepted, the new
 * authenticator confirmed, and the dialog opened again.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import RecoveryDialog from './RecoveryDialog.vue'

test('a recovery code binds a new authenticator; a refused step keeps what was typed', async () => {
  const api = {
    startRecovery: vi
      .fn()
      .mockRejectedValueOnce(new Error('账号或恢复码不正确'))
      .mockResolvedValue({ recovery_token: 'r', secret: 'KEY', uri: 'otpauth://x' }),
    completeRecovery: vi.fn(async () => ({ recovery_codes: ['A-1', 'B-2'] })),
  }
  const dialog = mount(RecoveryDialog, {
    props: { api, captcha: async () => 'proof' },
    attachTo: document.body,
  })
  // Looked up afresh on each call, because the dialog's content changes from step to step.
  const text = () => document.querySelector('dialog')?.textContent ?? ''
  const inputs = () => [...document.querySelectorAll<HTMLInputElement>('dialog input')]
  const press = async (name: string) => {
    ;[...document.querySelectorAll('button')].find((button) => button.textContent?.trim() === name)!.click()
    await flushPromises()
  }
  const type = (...values: string[]) =>
    values.forEach((value, index) => {
      inputs()[index]!.value = value
      // Setting `value` from a script fires no event, so the component has to be told of the
      // input.
      inputs()[index]!.dispatchEvent(new Event('input'))
    })
  const submit = async () => {
    // A dispatched event reaches the form's handler directly, without the browser's own field
    // validation.
    document.querySelector('dialog form')!.dispatchEvent(new Event('submit'))
    await flushPromises()
  }

  await press('使用恢复码恢复账号')
  type('13800000001', 'CODE-1')
  await submit()
  expect(text()).toContain('账号或恢复码不正确')
  // Nothing is retyped before the second submit, so it succeeds only with the values kept here.
  expect(inputs().map(({ value }) => value)).toEqual(['13800000001', 'CODE-1'])
  await submit()
  expect(api.startRecovery).toHaveBeenLastCalledWith({
    account: '13800000001',
    code: 'CODE-1',
    captcha_token: 'proof',
  })
  expect(text()).toContain('KEY')

  type('123456')
  await submit()
  expect(api.completeRecovery).toHaveBeenCalledWith({ recovery_token: 'r', code: '123456' })
  expect(text()).toContain('A-1 · B-2')
  await press('保存后返回登录')
  await press('使用恢复码恢复账号')
  // The account is still filled in after reopening, but the recovery code is gone.
  expect(inputs().map(({ value }) => value)).toEqual(['13800000001', ''])
  dialog.unmount()
})
