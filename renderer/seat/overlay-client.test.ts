import { describe, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { initialOverlayState, type OverlayFinding, type OverlayState } from '../../bridge'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import { beginJoinAttempt, cancelledJoinRoomId } from './join-attempt'
import { holdNext, leaseFor, pass, stateOf, track, useTestNetwork } from './network.fixture'
import { useOverlay } from './overlay-client'

const net = useTestNetwork()
const unallowed: OverlayFinding = {
  code: 'needs_system_approval',
  severity: 'error',
  message: '请允许',
  fixable: false,
}

test('users read what they can act on; those who search for a fault see all of it', () => {
  const { state } = net
  const finding = (code: string, fixable = false) => ({ code, fixable }) as OverlayFinding
  const raw: OverlayState = {
    ...initialOverlayState,
    phase: 'failed',
    error: 'tun: EPERM',
    diagnostics: [
      finding('needs_system_approval'),
      finding('backend_missing'),
      finding('helper_unavailable', true),
    ],
    commands: { core: 'core --secret', peers: '', nettest: '' },
  }
  net.main.states.push(raw)
  expect(state.value).toMatchObject({ error: '连接失败，请重试；多次失败请联系客服', commands: null })
  expect(state.value.diagnostics.map(({ code }) => code)).toEqual([
    'needs_system_approval',
    'helper_unavailable',
  ])
  diagnosticsVisible.value = true
  expect(state.value).toEqual(raw)
})

test('the main process is followed until the last one who asked for it is gone', () => {
  const { states, reports, traces } = net.main
  const listeners = () => [states, reports, traces].map((channel) => channel.listeners.size)
  const second = effectScope(true)
  second.run(useOverlay)
  net.scope.stop()
  expect(listeners()).toEqual([1, 1, 1])
  second.stop()
  expect(listeners()).toEqual([0, 0, 0])
})

describe('waiting for the network', () => {
  test.each<[string, OverlayState, string]>([
    ['online', stateOf(7), 'done'],
    ['on a later rung', stateOf(7, { phase: 'degraded' }), 'done'],
    ['without an address', stateOf(7, { virtualIp: null }), 'pending'],
    ['failed', stateOf(7, { phase: 'failed' }), '连接失败，请重试；多次失败请联系客服'],
    ['failed for another room', stateOf(8, { phase: 'failed' }), 'pending'],
    ['failed until the user allows it', stateOf(7, { phase: 'failed', diagnostics: [unallowed] }), '请允许'],
  ])('%s', async (_case, state, outcome) => {
    const entry = track(net.enterReady(7, leaseFor()))
    await pass()
    net.main.states.push(state)
    await pass()
    expect(entry.outcome).toBe(outcome)
  })

  test.each([
    ['status_recovery_exhausted', [true]],
    ['', []],
  ] as const)('a leftover failure of class "%s" does not end the new wait', async (errorClass, retry) => {
    const failed = () => stateOf(7, { phase: 'failed', errorClass })
    net.main.states.push(failed())
    const want = holdNext(net.main.want)
    const entry = track(net.enterReady(7, leaseFor()))
    net.main.states.push(failed())
    want.resolve(stateOf(7))
    await pass()
    expect(entry.outcome).toBe('done')
    expect(net.main.want.mock.calls[0]!.slice(1)).toEqual(retry)
    // The only timer left is that of the lease renewal.
    expect(vi.getTimerCount()).toBe(1)
  })

  test('the two minutes include the time that the main process takes to answer', async () => {
    const want = holdNext(net.main.want)
    const entry = track(net.enterReady(7, leaseFor()))
    await pass(119_999)
    want.resolve(stateOf(7, { phase: 'connecting' }))
    expect(entry.outcome).toBe('pending')
    await pass(1)
    expect(entry.outcome).toBe('进入房间超时，请稍后再试')
  })

  test('a refusal reaches the caller, and nothing is renewed', async () => {
    net.main.want.mockRejectedValueOnce(new Error('请等待组网服务修复完成'))
    await expect(net.enterReady(7, leaseFor())).rejects.toThrow('请等待组网服务修复完成')
    expect(vi.getTimerCount()).toBe(0)
  })

  test.each<[string, (caller: AbortController) => unknown]>([
    ['its caller', (caller) => caller.abort()],
    ['a leave', () => net.leave(7)],
    ['another room', () => net.enter(8, leaseFor())],
  ])('is cancelled by %s', async (_case, interrupt) => {
    const caller = new AbortController()
    const entry = net.enterReady(7, leaseFor(), caller.signal)
    interrupt(caller)
    await expect(entry).rejects.toMatchObject({ name: 'AbortError', message: '进入房间已取消' })
  })

  test('an answer that comes after the leave brings nothing back', async () => {
    const want = holdNext(net.main.want)
    track(net.enter(7, leaseFor()))
    await net.leave(7)
    want.resolve(stateOf(7))
    await pass()
    expect([net.state.value.phase, vi.getTimerCount()]).toEqual(['off', 0])
  })
})

describe('leaving', () => {
  test('one room keeps the network of another, also before the main process has answered', async () => {
    holdNext(net.main.want)
    const entry = track(net.enterReady(7, leaseFor()))
    expect(await net.leave(5)).toBe('nothing-to-stop')
    expect([net.main.stop.mock.calls, entry.outcome, cancelledJoinRoomId.value]).toEqual([
      [],
      'pending',
      null,
    ])
  })

  test('twice at once stops once; after a failure it can be tried again', async () => {
    await net.enter(7, leaseFor())
    net.main.stop.mockRejectedValueOnce(new Error('本机组网尚未停止，请重试退出'))
    await expect(net.leave(7)).rejects.toThrow('本机组网尚未停止，请重试退出')
    expect(await Promise.all([net.leave(7), net.leave(7)])).toEqual(['stopped', 'stopped'])
    expect(net.main.stop.mock.calls).toEqual([['7'], ['7']])
    expect([net.state.value.phase, vi.getTimerCount()]).toEqual(['off', 0])
  })

  test('without a room cancels the running attempt', async () => {
    track(beginJoinAttempt(7, () => new Promise(() => {})))
    net.main.stop.mockResolvedValueOnce(null)
    expect(await net.leave()).toBe('nothing-to-stop')
    expect(cancelledJoinRoomId.value).toBe(7)
  })

  test.each(['answers', 'fails'])('is superseded by a newer entry, when the stop then %s', async (end) => {
    const stop = holdNext(net.main.stop)
    const left = net.leave(7)
    await net.enter(8, leaseFor())
    if (end === 'answers') stop.resolve(initialOverlayState)
    else stop.reject(new Error('late'))
    expect([await left, net.state.value.roomId]).toEqual(['superseded', '8'])
  })
})
