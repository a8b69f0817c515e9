import { beforeEach, expect, test, vi } from 'vitest'
import { initialOverlayState, type OverlayState } from '../../../bridge'
import { createDeepDiagnosticsRunner } from './deep-diagnostics'

const PAGE = 5
const PEER = '10.0.0.7'
const peers = [
  { virtualIp: '10.0.0.1', entry: true },
  { virtualIp: '10.0.0.2', entry: false },
  { virtualIp: PEER, entry: false },
] as OverlayState['peers']

/** Each run examines the real network of this machine, so the fake time must not pass faster than the real time. */
const soon = (check: () => void) => vi.waitFor(check, 10_000)

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  return () => void vi.useRealTimers()
})

/** No server listens at the origin, so the checks of the connection fail. */
function setUp(room: Partial<OverlayState> = { roomId: '7', epoch: 1, virtualIp: '10.0.0.2', peers }) {
  const now = { login: { id: 'online-1', token: 'token-1' } as { id: string; token: string } | null, room }
  const answers: ((result: unknown) => void)[] = []
  const helper = vi.fn((_peer: string, _capture: boolean, signal: AbortSignal) => {
    return new Promise((resolve, reject) => {
      answers.push(resolve)
      signal.addEventListener('abort', reject)
    })
  })
  const runner = createDeepDiagnosticsRunner({
    origin: 'http://127.0.0.1:9',
    session: () => now.login,
    room: () => ({ ...initialOverlayState, ...now.room }),
    helper,
    secrets: () => ['secret of the room'],
  })
  const ended = () => soon(() => expect(runner.busy()).toBe(false))
  async function answer(result: unknown) {
    await soon(() => expect(answers).toHaveLength(1))
    answers.pop()!(result)
    await ended()
  }
  return { now, runner, helper, ended, answer }
}

test.each([
  [null, '诊断选项无效'],
  [{}, '诊断选项无效'],
  [{ capture: false, peerIp: 7 }, '诊断选项无效'],
  [{ capture: false, sharedTestId: 'a.b' }, '双端测试编号无效'],
  [{ capture: true }, '请选择当前房间已连接的对端'],
  [{ capture: false, peerIp: '10.0.0.1' }, '请选择当前房间已连接的对端'],
  [{ capture: false, peerIp: '10.0.0.2' }, '请选择当前房间已连接的对端'],
  [{ capture: false, peerIp: '10.0.0.9' }, '请选择当前房间已连接的对端'],
])('a start with %j is refused', (options, sentence) => {
  expect(() => setUp().runner.start(PAGE, options as never)).toThrow(sentence)
})

test('a run tells each step and what the helper saw, without secrets, to its own page alone', async () => {
  const { runner, helper, answer } = setUp()
  const options = { capture: true, peerIp: PEER, sharedTestId: 'evening-1' }
  const { id } = runner.start(PAGE, options)
  expect(() => runner.start(PAGE, options)).toThrow('已有深度诊断正在进行')
  await answer({ status: 'complete', line: 'secret of the room, token-1' })
  expect(helper).toHaveBeenCalledWith(PEER, true, expect.anything())
  expect(runner.read(PAGE, id)).toMatchObject({
    state: 'done',
    shared_test_id: 'evening-1',
    peer_ip: PEER,
    network_before: { status: expect.any(String) },
    checks: [
      { layer: 'DNS', status: 'pass' },
      { layer: '直连 TCP', status: 'unavailable' },
      { layer: '直连 API', status: 'unavailable' },
    ],
    helper: { status: 'complete', line: '[REDACTED], [REDACTED]' },
  })
  expect(() => runner.read(PAGE + 1, id)).toThrow('诊断任务不存在')
})

test('a helper that says too much counts as one that says nothing', async () => {
  const { runner, answer } = setUp({})
  const { id } = runner.start(PAGE, { capture: false })
  await answer({ text: 'x'.repeat(131_072) })
  expect(runner.read(PAGE, id)).toMatchObject({
    room_id: null,
    peer_ip: null,
    helper: { status: 'unavailable_or_old_helper' },
  })
})

test.each<[string, string | undefined, (test: ReturnType<typeof setUp>) => void, string]>([
  ['its page', PEER, ({ runner }) => runner.cancel(PAGE), 'cancelled'],
  ['another room', PEER, ({ now }) => void (now.room = { ...now.room, epoch: 2 }), 'cancelled'],
  ['another room, but not without a peer', undefined, ({ now }) => void (now.room = {}), 'running'],
  ['another account', undefined, ({ now }) => void (now.login = null), 'cancelled'],
])('a run ends with %s', async (_case, peerIp, end, state) => {
  const test = setUp()
  const { id } = test.runner.start(PAGE, { capture: false, peerIp })
  await soon(() => expect(test.helper).toHaveBeenCalled())
  test.runner.cancel(PAGE + 1)
  test.runner.cancel(PAGE, 'another run')
  expect(test.runner.busy()).toBe(true)
  end(test)
  await vi.advanceTimersByTimeAsync(250)
  await soon(() => expect(test.runner.read(PAGE, id).state).toBe(state))
  test.runner.cancel(PAGE)
  await test.ended()
  expect(test.runner.read(PAGE, id)).toMatchObject({ state: 'cancelled', helper: { status: 'cancelled' } })
})

test('the four newest runs of half an hour travel in reports', async () => {
  const { runner, answer } = setUp()
  const ids = []
  for (let run = 0; run < 5; run += 1) {
    ids.push(runner.start(PAGE, { capture: false }).id)
    await answer({})
    vi.setSystemTime(Date.now() + 60_000)
  }
  const kept = () => runner.snapshot().map((report) => (report as { id?: string }).id)
  expect(kept()).toEqual(ids.slice(1))
  vi.setSystemTime(Date.now() + 28 * 60_000)
  expect(kept()).toEqual(ids.slice(4))
})

test('the next account’s reports have nothing of a run, even one that its sign-in has ended', async () => {
  const { now, runner, answer, ended } = setUp()
  runner.start(PAGE, { capture: false })
  await answer({})
  runner.start(PAGE, { capture: false })
  now.login = { id: 'online-2', token: 'token-2' }
  await ended()
  expect(runner.snapshot()).toEqual([])
})
