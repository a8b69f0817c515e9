/*
 * Mounts OAuthDialog on a fake clock, with the API calls and the browser opener replaced, so that
 * polls can be counted exactly. `show` lets the start request and the opening of the browser
 * settle; the tests then move the clock against the flow's 2000 ms interval and read the page
 * text. Every test has to call `show`, because the cleanup unmounts the shared `dialog`.
 */
import { ApiError } from '@vostrala/api/error'
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { recorded, text } from '../as-user.fixture'
import OAuthDialog from './OAuthDialog.vue'

const started = { ticket_id: 't', auth_url: 'https://provider.example/a' }
const login = { token: 'x' }
let dialog: VueWrapper
let openExternal: ReturnType<typeof vi.fn>

beforeEach(() => {
  vi.useFakeTimers()
  openExternal = vi.fn(async () => {})
  vi.stubGlobal('vostrala', { app: { openExternal, copyText: async () => {} } })
  vi.spyOn(api, 'startOAuthLogin').mockResolvedValue(started)
})
afterEach(() => {
  // Unmounting comes before the real timers return, so that the flow clears its interval on the
  // fake clock that created it.
  dialog.unmount()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

async function show(props = {}) {
  dialog = mount(OAuthDialog, {
    props: { provider: 'qq', label: 'QQ', purpose: 'login', ...props },
    attachTo: document.body,
  })
  await flushPromises()
}

test.each([
  ['refused for good', new ApiError(404, { error: { message: '授权已失效' } }), '授权已失效'],
  ['expired', { status: 'expired' }, '授权已超时，请重新发起'],
  ['failed for a reason', { status: 'failed', message: '你取消了授权' }, '你取消了授权'],
  ['failed for an English one', { status: 'failed', message: 'access_denied' }, '授权没有完成'],
  ['finished without a login', { status: 'done' }, '授权结果里没有登录信息'],
])('an authorisation that was %s ends with its reason', async (_case, reply, reason) => {
  const ask = vi.spyOn(api, 'getOAuthTicket')
  // Neither answer may end the polling: 503 lies outside 400 to 499, so it isn't a refusal, and a
  // pending ticket has no result yet. They use up the polls at 2000 and 4000 ms; the case's own
  // reply comes at 6000 ms.
  ask.mockRejectedValueOnce(new ApiError(503)).mockResolvedValueOnce({ status: 'pending' })
  if (reply instanceof Error) ask.mockRejectedValue(reply)
  else ask.mockResolvedValue(reply)
  await show()
  expect(openExternal).toHaveBeenCalledWith(started.auth_url)
  await vi.advanceTimersByTimeAsync(4000)
  expect(text()).toContain('等待你在浏览器里完成授权')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(text()).toContain('授权没有完成')
  expect(text()).toContain(reason)
  expect(text()).not.toContain('重新打开链接')
  // The clock stands at 14000 ms, which has room for seven polls. Three mean that the final reply
  // cleared the interval.
  expect(ask).toHaveBeenCalledTimes(3)
})

test('an authorisation that the caller started is followed; a browser that stays shut leaves the link', async () => {
  openExternal.mockRejectedValue(new Error())
  // A ticket without a login is enough, because a binding ends with `{ isNew: false }` and doesn't
  // call `finishOAuthLogin`.
  const ask = vi.spyOn(api, 'getOAuthTicket').mockResolvedValue({ status: 'done' })
  await show({ purpose: 'bind', authorization: started })
  expect(text()).toContain('没能打开浏览器，可以手动复制下面的链接')
  expect(text()).toContain(started.auth_url)
  expect(recorded()).not.toContain(started.auth_url)
  await vi.advanceTimersByTimeAsync(2000)
  expect(api.startOAuthLogin).not.toHaveBeenCalled()
  expect(ask).toHaveBeenCalledWith('t')
  expect(dialog.emitted('done')).toEqual([[{ isNew: false }]])
  expect(text()).toContain('授权完成')
})

test('a closed dialog signs nobody in', async () => {
  let answer = (_ticket: { status: string; login: object }) => {}
  vi.spyOn(api, 'getOAuthTicket').mockReturnValue(new Promise((resolve) => (answer = resolve as never)))
  const finish = vi.spyOn(api, 'finishOAuthLogin')
  await show({ inline: true })
  await vi.advanceTimersByTimeAsync(6000)
  // The ticks at 2000, 4000 and 6000 ms share one request, because a tick is skipped while an
  // answer is outstanding.
  expect(api.getOAuthTicket).toHaveBeenCalledTimes(1)
  dialog.unmount()
  answer({ status: 'done', login })
  await flushPromises()
  expect(finish).not.toHaveBeenCalled()
})
