import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { initialOverlayState, type OverlayState, type OverlayTarget } from '../../../bridge'
import type { DiagnosticContext } from '../context'
import { createNetworkTestRunner } from './network-test'

const PEER = '10.126.127.1'
const PAGE = 5
const SECRET = 'secret of the test network'
const TOKEN = 'token-of-the-account'

const server = createServer((socket) => socket.destroy())
beforeAll(async () => void (await once(server.listen(0, '127.0.0.1'), 'listening')))
afterAll(() => void server.close())
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  return () => void vi.useRealTimers()
})

const peer = (virtualIp: string, entry = false) => ({ virtualIp, entry }) as OverlayState['peers'][number]
const packets = (counts: object) => ({
  layered_network: { passed: 3, warnings: 0, failed: 0, results: [{}], ...counts },
})

/** Simulates a machine and a platform on which every test passes. Each member of `now` may be replaced. */
function surroundings() {
  const login = { id: 'online-1', token: TOKEN }
  const calls: string[] = []
  const now = {
    login,
    isOccupied: false,
    environment: { status: 'present', network_state: { proxy: `Bearer ${TOKEN}` } } as Record<
      string,
      unknown
    >,
    healthz: 200,
    refusal: null as Response | null,
    lifeMs: 300_000,
    /** The state of the overlay after `want` was called. */
    reached: { phase: 'online', virtualIp: '10.126.127.9', peers: [peer(PEER)] } as Partial<OverlayState>,
    packets: async (): Promise<unknown> => packets({}),
    isStuck: false,
    released: 204,
  }
  let state: OverlayState = initialOverlayState
  const overlay = {
    resetDiagnostics: () => void (state = initialOverlayState),
    current: () => state,
    want: ({ roomId }: OverlayTarget) => void (state = { ...state, roomId, ...now.reached }),
    diagnosticHistory: () => ({ events: [{ kind: 'core', line: `--network-secret ${SECRET}` }] }),
    async shutdown() {
      calls.push('shutdown')
      await new Promise((resolve) => setTimeout(resolve, 5000))
      if (now.isStuck) throw new Error('本机组网尚未停止')
    },
  }
  async function fetch(url: string, { method = 'GET', body, redirect }: RequestInit) {
    if (redirect !== 'error') throw new Error('a redirect would take the token along')
    calls.push(`${method} ${new URL(url).pathname}`)
    if (url.endsWith('/healthz')) return new Response('', { status: now.healthz })
    if (method === 'DELETE') return new Response(null, { status: now.released })
    if (now.refusal) return now.refusal
    const transport = { ladder: [{ name: 'direct', peers: [] }] }
    return Response.json({
      ...JSON.parse(String(body)),
      peer_ip: PEER,
      lease: { provider: 'zivevu', config: { network_secret: SECRET }, transport },
      expires_at: new Date(Date.now() + now.lifeMs).toISOString(),
    })
  }
  const upload = vi.fn(async (_description: string, _context: DiagnosticContext) => ({
    id: 'report',
    warnings: [],
  }))
  const context = {
    fetch,
    secrets: () => [],
    helper: async () => ({ status: 'present', logs: 'long', host: { connected: true } }),
    networkHistory: () => ({ events: ['of the room'], network_test: null }),
  }
  const runner = createNetworkTestRunner({
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    session: () => now.login,
    occupied: () => now.isOccupied,
    overlay: overlay as never,
    environment: async () => now.environment,
    packets: () => now.packets(),
    diagnostics: () => context as never,
    upload,
  })
  const report = () => runner.currentReport(PAGE)!
  async function until(isReached: () => boolean) {
    for (let step = 0; !isReached(); step += 1) {
      if (step > 2000) throw new Error(`stuck at ${JSON.stringify(report())}`)
      await vi.advanceTimersByTimeAsync(200)
    }
  }
  return {
    now,
    calls,
    upload,
    runner,
    report,
    until,
    stages: () =>
      report()
        .stages.map(({ status, code }) => (code ? `${status}:${code}` : status))
        .join(' '),
    ended: () => until(() => !runner.busy()),
    uploaded: () => upload.mock.lastCall![1].networkHistory().network_test as Record<string, any>,
  }
}

test('a test that passes shows six stages, cleans up and is uploaded without a secret', async () => {
  const { runner, report, ended, stages, calls, upload, uploaded } = surroundings()
  const { id, state } = runner.start(PAGE)
  expect([state, runner.holdsNetwork(), stages()]).toEqual([
    'running',
    true,
    'running pending pending pending pending pending',
  ])
  expect(() => runner.start(PAGE)).toThrow('已有联网测试正在进行')
  await ended()
  expect(stages()).toBe('pass pass pass pass pass pass')
  expect(report()).toMatchObject({
    id,
    state: 'done',
    outcome: 'pass',
    upload: { status: 'uploaded', report_id: 'report' },
  })
  expect(Object.keys(report()).toSorted()).toEqual([
    'finished_at',
    'id',
    'outcome',
    'stages',
    'started_at',
    'state',
    'upload',
  ])
  expect(calls.slice(-2)).toEqual(['shutdown', `DELETE /api/v1/me/network-tests/${id}`])
  expect(upload.mock.lastCall![0]).toBe(`联网测试：${id}`)
  expect(uploaded()).toMatchObject({
    peer_ip: PEER,
    local_ip: '10.126.127.9',
    connection: { phase: 'online' },
  })
  for (const secret of [SECRET, TOKEN]) expect(JSON.stringify(uploaded())).not.toContain(secret)
  await expect(runner.retryUpload(PAGE, id)).rejects.toThrow('当前报告无需重新上传')
})

type Arrange = (now: ReturnType<typeof surroundings>['now']) => unknown
const refusal = (status: number, code: string) => Response.json({ error: { code } }, { status })

test.each<[string, Arrange, string, string]>([
  [
    'components are missing',
    (now) => (now.environment = { status: 'missing_components' }),
    'fail pass pass pass pass pass',
    'issues',
  ],
  [
    'the platform answers with an error',
    (now) => (now.healthz = 503),
    'pass warn pass pass pass pass',
    'issues',
  ],
  [
    'there is no test network',
    (now) => (now.refusal = refusal(503, 'network_test_no_entry')),
    'pass pass unavailable:network_test_no_entry skipped skipped pass',
    'incomplete',
  ],
  [
    'a proxy answers in its place',
    (now) => (now.refusal = new Response('<html>', { status: 502 })),
    'pass pass unavailable:http_502 skipped skipped pass',
    'incomplete',
  ],
  [
    'the test network ends too soon',
    (now) => (now.lifeMs = 14_000),
    'pass pass unavailable:operation_unavailable skipped skipped pass',
    'incomplete',
  ],
  [
    'the core fails',
    (now) => (now.reached = { phase: 'failed', errorClass: 'port_conflict' }),
    'pass pass pass fail:port_conflict skipped pass',
    'issues',
  ],
  [
    'the peer never appears',
    (now) => (now.reached = { ...now.reached, peers: [peer(PEER, true), peer('10.126.127.2')] }),
    'pass pass pass fail:peer_route_timeout skipped pass',
    'issues',
  ],
  ['only a relay leads there', (now) => (now.reached.rung = 1), 'pass pass pass warn pass pass', 'issues'],
  [
    'packets are lost',
    (now) => (now.packets = async () => packets({ failed: 1 })),
    'pass pass pass pass fail pass',
    'issues',
  ],
  [
    'the helper is too old for packets',
    (now) => (now.packets = async () => ({ status: 'complete' })),
    'pass pass pass pass unavailable pass',
    'incomplete',
  ],
  [
    'the helper breaks off its exchange',
    (now) => (now.packets = async () => ({ ...packets({}), cancelled: true })),
    'pass pass pass pass unavailable pass',
    'incomplete',
  ],
  ['the core can’t be stopped', (now) => (now.isStuck = true), 'pass pass pass pass pass warn', 'issues'],
  [
    'the test network is gone already',
    (now) => (now.released = 404),
    'pass pass pass pass pass pass',
    'pass',
  ],
])('when %s', async (_case, arrange, stages, outcome) => {
  const test = surroundings()
  arrange(test.now)
  const { id } = test.runner.start(PAGE)
  await test.ended()
  expect(test.stages()).toBe(stages)
  expect(test.report()).toMatchObject({ state: 'done', outcome, upload: { status: 'uploaded' } })
  expect(test.calls.slice(-2)).toEqual(['shutdown', `DELETE /api/v1/me/network-tests/${id}`])
  const isConnectionAtFault = stages.includes('fail:')
  expect(test.uploaded().failure_snapshot?.helper).toEqual(
    isConnectionAtFault ? { status: 'present', host: { connected: true } } : undefined,
  )
})

test.each<[string, (test: ReturnType<typeof surroundings>) => void, string | null]>([
  ['its page', ({ runner }) => runner.cancel(PAGE), 'uploaded'],
  ['a room that is entered', ({ now }) => void (now.isOccupied = true), 'uploaded'],
  ['another account', ({ now }) => void (now.login = { id: 'online-2', token: 'other' }), null],
])('ended early by %s, it still cleans up', async (_case, end, uploaded) => {
  const test = surroundings()
  const { now, runner, calls } = test
  now.reached = { phase: 'connecting' }
  const { id } = runner.start(PAGE)
  await test.until(() => test.report().stages[3]!.status === 'running')
  runner.cancel(PAGE + 1)
  runner.cancel(PAGE, 'another test')
  await vi.advanceTimersByTimeAsync(1000)
  expect(runner.read(PAGE, id).state).toBe('running')
  end(test)
  // The network is returned before the core has stopped, because the account may be signed out by then.
  await vi.advanceTimersByTimeAsync(500)
  expect(calls.slice(-2)).toEqual(['shutdown', `DELETE /api/v1/me/network-tests/${id}`])
  await test.ended()
  if (!uploaded) {
    expect([runner.currentReport(PAGE), runner.snapshot(), test.upload.mock.calls]).toEqual([null, null, []])
    return expect(() => runner.read(PAGE, id)).toThrow('联网测试不存在或账号已切换')
  }
  expect(test.stages()).toBe('pass pass pass cancelled:cancelled cancelled pass')
  expect(test.report()).toMatchObject({
    state: 'cancelled',
    outcome: 'incomplete',
    upload: { status: uploaded },
  })
})

test('an upload that fails is tried three times, a minute apart, and blocks no room', async () => {
  const { runner, report, ended, until, upload } = surroundings()
  upload.mockImplementation(() => new Promise((_resolve, reject) => setTimeout(reject, 1000)))
  runner.start(PAGE)
  await until(() => report().state === 'uploading')
  expect([runner.busy(), runner.holdsNetwork()]).toEqual([true, false])
  // This does nothing: only the upload is still running, and it can't be stopped.
  runner.cancel(PAGE)
  await ended()
  expect(report()).toMatchObject({ state: 'done', upload: { status: 'failed', retries: true } })
  const tries = []
  for (let minute = 0; minute < 4; minute += 1) {
    void runner.resumeUploads()
    await vi.advanceTimersByTimeAsync(61_000)
    tries.push(upload.mock.calls.length)
  }
  expect(tries).toEqual([1, 2, 3, 3])
  expect(report().upload).toEqual({ status: 'failed', retries: false })

  upload.mockResolvedValue({ id: 'late', warnings: [] })
  expect(await runner.retryUpload(PAGE, report().id)).toMatchObject({ upload: { report_id: 'late' } })
  await vi.advanceTimersByTimeAsync(30 * 60_000)
  expect([runner.currentReport(PAGE), runner.snapshot()]).toEqual([null, null])
})

test('nobody tests from inside a room or without an account', () => {
  const { now, runner } = surroundings()
  now.isOccupied = true
  expect(() => runner.start(PAGE)).toThrow('请先退出房间，再开始独立联网测试')
  now.login = null as never
  expect(() => runner.start(PAGE)).toThrow('请先登录后进行联网测试')
})
