/*
 * Opens the real-name page with a mocked server API and an in-memory router, and works it as a
 * user would, by filling fields and pressing buttons. `open` sets the feature flag, mounts the
 * page and returns the router, so that a test can see where a button leads. The mocks have to be
 * in place before `open`, because the page requests its state while loading.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { api } from '../../core/api'
import { featureFlags } from '../../core/data'
import { field, fill, press, recorded, settle, text } from '../as-user.fixture'
import RealnameResultView from './RealnameResultView.vue'

let page: VueWrapper
afterEach(() => {
  page.unmount()
  vi.restoreAllMocks()
})

async function open(offered = true) {
  // Set on every call, before mounting, because the flag object is shared by the tests and keeps
  // its last value.
  featureFlags.realname = offered
  const blank = { render: () => null }
  const routes = [
    { path: '/', component: blank },
    { path: '/profile', name: 'profile', component: blank },
  ]
  const router = createRouter({ history: createMemoryHistory(), routes })
  page = mount(RealnameResultView, { global: { plugins: [router] }, attachTo: document.body })
  await settle()
  return router
}

test('a name and number that do not match stay marked until one of them is edited', async () => {
  const record = { id: 4, consent_version: 'two-factor-v1' }
  vi.spyOn(api.realnameApi, 'get').mockResolvedValue({ ...record, status: 'none' })
  vi.spyOn(api.realnameApi, 'start').mockResolvedValue({
    ...record,
    status: 'failed',
    failure_reason: '姓名与身份证号不一致',
  })
  // Pairs the visible reason with the name field's mark; `null` means that the attribute is
  // absent.
  const marked = () => [
    text().includes('姓名与身份证号不一致'),
    field('真实姓名').getAttribute('aria-invalid'),
  ]
  await open()
  await fill('真实姓名', '张三')
  await fill('身份证号', '11010519491231002X')
  await press('我已阅读并同意上述信息处理说明')
  await press('提交核验')
  expect(marked()).toEqual([true, 'true'])
  // Only the number is edited, yet the name field must lose its mark too, because the reply was
  // about the two together.
  await fill('身份证号', '11010519491231003X')
  expect(marked()).toEqual([false, null])
})

test('who comes back from a face check has its result asked for at once, and can give it up', async () => {
  const pending = { id: 5, status: 'pending', verification_url: 'https://x' } as const
  vi.spyOn(api.realnameApi, 'get').mockResolvedValue(pending)
  const refresh = vi.spyOn(api.realnameApi, 'refresh').mockResolvedValue(pending)
  // This reply has no `consent_version`, which the flow counts as a face check. The button to
  // start again is therefore the one for a face check.
  vi.spyOn(api.realnameApi, 'cancel').mockResolvedValue({ id: 5, status: 'cancelled' })
  await open()
  // One refresh by the time the page has settled: the view doesn't leave the first one to the
  // flow's six-second timer.
  expect(refresh.mock.calls).toEqual([[5]])
  expect(recorded()).not.toContain('扫描此二维码')
  await press('取消本次认证')
  expect(text()).toContain('认证已取消，可以重新发起')
  expect(text()).toContain('开始支付宝人脸认证')
})

test('where the server offers no verification, it is not asked', async () => {
  const get = vi.spyOn(api.realnameApi, 'get')
  const router = await open(false)
  await press('返回个人中心')
  expect(router.currentRoute.value.name).toBe('profile')
  expect(get).not.toHaveBeenCalled()
})
