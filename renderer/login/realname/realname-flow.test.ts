/*
 * Drives `useRealnameFlow` without its page: a component that renders nothing owns the flow, and
 * all four server calls return whatever `answer` holds at that moment. A test mounts with a first
 * record, assigns the next `answer`, and then starts, checks or moves the fake clock.
 */
import type { RealnameVerification } from '@vostrala/api/records/account'
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent } from 'vue'
import { useRealnameFlow, type RealnameFlow } from './realname-flow'

const twoFactor: RealnameVerification = { id: 0, status: 'none', consent_version: 'two-factor-v1' }
const face: RealnameVerification = {
  id: 5,
  status: 'pending',
  consent_version: 'face-v1',
  verification_url: 'https://x',
}
let answer: RealnameVerification
let flow: RealnameFlow
let owner: VueWrapper
/**
 * Reads `answer` when called, not when created, so assigning it later changes the next reply of
 * every call.
 */
const reply = () => vi.fn(async () => answer)
let calls = { get: reply(), start: reply(), refresh: reply(), cancel: reply() }
let onPassed: ReturnType<typeof vi.fn<() => Promise<void>>>

async function show(first: RealnameVerification) {
  answer = first
  // The flow has to be created inside a component's setup, because it registers mount and disposal
  // hooks.
  const setup = () => {
    flow = useRealnameFlow(calls, onPassed)
    return () => null
  }
  owner = mount(defineComponent(setup))
  await flushPromises()
}

beforeEach(() => {
  vi.useFakeTimers()
  calls = { get: reply(), start: reply(), refresh: reply(), cancel: reply() }
  onPassed = vi.fn(async () => {})
})
afterEach(() => {
  owner.unmount()
  vi.useRealTimers()
})

/**
 * Writing to `flow` sets the refs behind it, as an input field bound to it would.
 */
const fill = (name: string, idNumber: string, consent = true) =>
  Object.assign(flow, { name, idNumber, consent })

test.each([
  ['a name of one character', '张', '11010519491231002X', true],
  ['a short number', '张三', '1101051949123100', true],
  ['no consent', '张三', '11010519491231002X', false],
])('%s is not sent', async (_case, name, idNumber, consent) => {
  await show(twoFactor)
  fill(name, idNumber, consent)
  await flow.start()
  expect(calls.start).not.toHaveBeenCalled()
  expect(flow.error).toBe('请填写真实姓名、18 位身份证号，并同意信息处理说明')
})

test('what did not match can be corrected; what is done with leaves the page', async () => {
  await show(twoFactor)
  fill(' 张三 ', '11010519491231002x')
  answer = { ...twoFactor, id: 4, status: 'failed', failure_reason: '姓名与身份证号不一致' }
  await flow.start()
  expect(calls.start).toHaveBeenCalledWith(
    { name: '张三', id_number: '11010519491231002X', consent: true, consent_version: 'two-factor-v1' },
    twoFactor.id,
  )
  // The request carried a trimmed name and a capital X, but the field keeps the typed 'x', so the
  // user corrects their own text.
  expect([flow.statusText, flow.idNumber]).toEqual(['姓名与身份证号不一致', '11010519491231002x'])
  answer = { ...twoFactor, id: 5, status: 'passed' }
  await flow.start()
  expect([flow.name, flow.idNumber]).toEqual(['', ''])
})

test('a face check is followed every six seconds until it has passed and the account knows', async () => {
  await show(face)
  await vi.advanceTimersByTimeAsync(12_000)
  expect(calls.refresh.mock.calls).toEqual([[5], [5]])
  answer = { ...face, status: 'passed' }
  // The refresh at 18 s reports the pass, but `onPassed` fails, so the flow tries again at 24 s.
  // That succeeds, and no timer is left for the rest of the minute.
  onPassed.mockRejectedValueOnce(new Error())
  await vi.advanceTimersByTimeAsync(60_000)
  expect(onPassed).toHaveBeenCalledTimes(2)
  expect(vi.getTimerCount()).toBe(0)
})

test('consent is given to one version of the conditions', async () => {
  await show(twoFactor)
  flow.consent = true
  // A status of 'none' doesn't erase the form, so only the changed version can take the consent
  // away.
  answer = { ...face, status: 'none' }
  await flow.check()
  expect(flow.consent).toBe(false)
})
