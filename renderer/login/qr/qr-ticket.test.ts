/*
 * Runs both QR views, the panel that signs this client in and the dialog that signs in a phone,
 * against a fake clock and a mocked API. Each test mocks the creation of codes, mounts a view with
 * `show`, and moves the clock by the poll pause: 1500 ms for the panel, 2000 ms for the dialog.
 * Codes last 120 s, so the clock steps decide whether one expires during a test.
 */
import { ApiError } from '@vostrala/api/error'
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { press, text } from '../as-user.fixture'
import { notePhoneLoginTicket } from './phone-scan'
import PhoneLoginDialog from './PhoneLoginDialog.vue'
import QrLoginPanel from './QrLoginPanel.vue'

let view: VueWrapper

async function show(component: typeof QrLoginPanel | typeof PhoneLoginDialog, props = {}) {
  view = mount(component, { props, attachTo: document.body })
  await flushPromises()
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  view.unmount()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Counts on through all tests, so that no two codes share an id. After a view has loaded its code,
 * `q${created}` is the id on screen.
 */
let created = 0
const ticket = async () => ({
  id: `q${++created}`,
  secret: 's',
  url: `https://x/${created}`,
  expires_in: 120,
})

test('a code that nobody scans ends by the clock, and a new one is not disturbed by answers about the old', async () => {
  vi.spyOn(api, 'startDesktopQrLogin').mockImplementation(ticket)
  const poll = vi.spyOn(api, 'pollDesktopQrLogin').mockResolvedValue({ status: 'pending' })
  await show(QrLoginPanel)
  await vi.advanceTimersByTimeAsync(118_000)
  // Receives the resolver of the poll sent at 118500 ms, which is still unanswered when the code
  // expires at 120000 ms.
  let answerLate = (_reply: { status: string }) => {}
  poll.mockImplementation(() => new Promise((resolve) => (answerLate = resolve)))
  await vi.advanceTimersByTimeAsync(2000)
  expect(text()).toContain('二维码已过期')

  await press('刷新二维码')
  // The refresh has raised the generation, so the old poll's `isCurrent` returns false and its
  // refusal is dropped.
  answerLate({ status: 'denied' })
  await flushPromises()
  expect(text()).not.toContain('手机上取消了登录')
  poll.mockResolvedValue({ status: 'scanned', phone: { platform: 'harmonyos' } })
  await vi.advanceTimersByTimeAsync(1500)
  expect(text()).toContain('请在鸿蒙手机上点「确认登录」')
})

test('a login is applied only while its code is on screen, and its failure is told', async () => {
  vi.spyOn(api, 'startDesktopQrLogin').mockImplementation(ticket)
  const poll = vi.spyOn(api, 'pollDesktopQrLogin')
  let fail = (_reason: Error) => {}
  poll.mockImplementation((_id, _secret, wanted) => {
    // This call is what marks the login as being applied: it sets the status to 'done' and stops
    // the countdown.
    expect(wanted!()).toBe(true)
    return new Promise((_resolve, reject) => (fail = reject))
  })
  await show(QrLoginPanel)
  await vi.advanceTimersByTimeAsync(1500)
  expect(text()).toContain('正在登录…')
  // Well past the code's 120 s. With the countdown still running, the code would expire here and
  // the failure below would be ignored as stale.
  await vi.advanceTimersByTimeAsync(200_000)
  fail(new Error('登录响应缺少令牌'))
  await flushPromises()
  expect(text()).toContain('登录响应缺少令牌')

  await press('刷新二维码')
  // The poll at 1500 ms fails before a login is being applied, so the panel asks again at 3000 ms.
  // That second poll stays open, and its `wanted` is the one examined after unmounting.
  poll.mockRejectedValueOnce(new TypeError('Failed to fetch')).mockReturnValue(new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(3000)
  const wanted = poll.mock.lastCall![2]!
  view.unmount()
  expect(wanted()).toBe(false)
})

test('a phone asks to sign in as soon as the server reports its scan, and may take its time once allowed', async () => {
  vi.spyOn(api, 'startMobileQr').mockImplementation(ticket)
  const state = vi.spyOn(api, 'getQrTicket').mockResolvedValue({ status: 'pending' })
  const confirm = vi
    .spyOn(api, 'confirmQrLogin')
    .mockRejectedValueOnce(new Error('网络繁忙'))
    .mockResolvedValue({})
  await show(PhoneLoginDialog, { purpose: 'voice' })
  state.mockResolvedValue({
    status: 'scanned',
    phone: { platform: 'ios', ip: '1.2.3.4', ip_location: '上海' },
  })
  // The API would already answer 'scanned', so a request triggered by this foreign ticket would
  // bring up the question.
  notePhoneLoginTicket({ type: 'push.qr.scanned', ticket_id: 'other' })
  await flushPromises()
  expect(text()).not.toContain('是否允许')
  // No clock step follows: the push itself makes the dialog ask, without waiting for the 2000 ms
  // poll.
  notePhoneLoginTicket({ type: 'push.qr.scanned', ticket_id: `q${created}` })
  await flushPromises()
  expect(text()).toContain('是否允许iPhone / iPad登录你的账号？')
  expect(text()).toContain('1.2.3.4 · 上海')

  await press('允许')
  expect(text()).toContain('网络繁忙')
  await press('允许')
  expect(confirm).toHaveBeenLastCalledWith(`q${created}`, true)
  // The server keeps answering 'scanned' during these 300 s. That answer changes the status only
  // from 'pending', so 'approved' stays, and the stopped countdown can't expire the code.
  await vi.advanceTimersByTimeAsync(300_000)
  expect(text()).toContain('等待手机完成登录…')
  state.mockResolvedValue({ status: 'done' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(text()).toContain('登录成功！')
  expect(vi.getTimerCount()).toBe(0)
})

test('a phone that is allowed in the last moment of its code is still followed to the end', async () => {
  vi.spyOn(api, 'startMobileQr').mockImplementation(ticket)
  const state = vi.spyOn(api, 'getQrTicket').mockResolvedValue({ status: 'scanned' })
  // The decision is sent at 119 s and answered at 121 s, so the code expires in between and
  // polling stops at 120 s. The approval starts it again, with the next poll at 123 s.
  vi.spyOn(api, 'confirmQrLogin').mockImplementation(
    () => new Promise((resolve) => setTimeout(resolve, 2000, {})),
  )
  await show(PhoneLoginDialog)
  await vi.advanceTimersByTimeAsync(119_000)
  await press('允许')
  await vi.advanceTimersByTimeAsync(2000)
  state.mockResolvedValue({ status: 'done' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(text()).toContain('手机已登录')
})

test('a refused phone and a code that is gone can be followed by a new code', async () => {
  vi.spyOn(api, 'startMobileQr').mockImplementation(ticket)
  const state = vi.spyOn(api, 'getQrTicket').mockResolvedValue({ status: 'scanned' })
  vi.spyOn(api, 'confirmQrLogin').mockResolvedValue({})
  await show(PhoneLoginDialog)
  await vi.advanceTimersByTimeAsync(2000)
  await press('拒绝')
  expect(text()).toContain('已拒绝')
  // The dialog treats a 404 as an expired code, here 2 s after the new code was created.
  state.mockRejectedValue(new ApiError(404))
  await press('重新生成')
  await vi.advanceTimersByTimeAsync(2000)
  await press('刷新二维码')
  expect(document.querySelector('[aria-label="用手机扫描此二维码，在手机上登录"]')).toBeTruthy()
})
