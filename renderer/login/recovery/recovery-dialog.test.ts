import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { field, fill, press, recorded, text } from '../as-user.fixture'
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
  const typed = () => [field('账号').value, field('恢复码').value]

  await press('使用恢复码恢复账号')
  await fill('账号', '13800000001')
  await fill('恢复码', 'CODE-1')
  await press('验证恢复码')
  expect(text()).toContain('账号或恢复码不正确')
  expect(typed()).toEqual(['13800000001', 'CODE-1'])
  await press('验证恢复码')
  expect(api.startRecovery).toHaveBeenLastCalledWith({
    account: '13800000001',
    code: 'CODE-1',
    captcha_token: 'proof',
  })
  expect(text()).toContain('KEY')
  expect(recorded()).not.toMatch(/KEY|otpauth/)

  await fill('验证器动态码', '123456')
  await press('确认恢复')
  expect(api.completeRecovery).toHaveBeenCalledWith({ recovery_token: 'r', code: '123456' })
  expect(text()).toContain('A-1 · B-2')
  expect(recorded()).not.toContain('A-1')
  await press('保存后返回登录')
  await press('使用恢复码恢复账号')
  expect(typed()).toEqual(['13800000001', ''])
  dialog.unmount()
})
