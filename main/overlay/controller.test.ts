import { expect, test, vi } from 'vitest'
import type { OverlayTarget } from '../../bridge'
import type { OverlayHost } from '../helper'
import type { OverlayController } from './controller'
import { roomTarget, TCP_RELAY, teammate, type ScriptedBackend } from './scripted-network.fixture'
import { finding, network, online, refusing, seconds, useFakeTime } from './watched-room.fixture'

useFakeTime()

test('a wanted room is prepared at once and comes online with its peers', async () => {
  const { core, overlay, reports, phases } = network()
  expect(overlay.want(roomTarget())).toMatchObject({ phase: 'preparing', roomId: '42' })
  await seconds(6)
  expect(phases).toEqual(['preparing', 'connecting', 'online'])
  expect(overlay.current()).toMatchObject({ virtualIp: '10.20.0.1', rungName: 'udp', rxBytesPerSec: 10_000 })
  expect(overlay.current().peers).toMatchObject([{ nickname: '小七', latencyMs: 20, settling: false }])
  expect(reports).toMatchObject([{ outcome: 'online', rung: 0, errorClass: '' }])

  overlay.want(roomTarget({ config: { network_name: 'renewed' } }))
  await seconds(4)
  expect(core.starts).toHaveLength(1)
})

test('peers that come, go or change their path are traced', async () => {
  const { core, traces } = await online()
  for (const peers of [[{ ...teammate, link: 'relay' as const }], [], [teammate]]) {
    core.peers = peers
    await seconds(2)
  }
  expect(traces).toEqual(['target', 'online', 'peer_path', 'peer_lost', 'peer_seen'])
})

test('what does not keep the room from working is a warning', async () => {
  const { overlay } = await online(roomTarget({ requirements: { ip_broadcast: true, nic_priority: true } }), {
    coreJobError: () => 'no job',
    settleNicMetric: refusing('no metric'),
    enableBroadcast: refusing('no driver'),
  })
  expect(overlay.current().diagnostics).toMatchObject([
    { code: 'core_unsupervised', message: '组网核心没有连坐兜底，客户端被强制结束后可能残留：no job' },
    { code: 'ip_broadcast_unavailable', severity: 'warn' },
  ])
})

test.each<[string, string, { target?: OverlayTarget; host?: Partial<OverlayHost>; start?: string }]>([
  ['unsupported_provider', '这个客户端不支持 other 组网', { target: roomTarget({ provider: 'other' }) }],
  ['no_ladder', '服务端没有下发可用的连接方式', { target: roomTarget({ transport: { ladder: [] } }) }],
  [
    'no_ladder',
    '服务端没有下发 UDP 入口',
    {
      target: roomTarget(
        { transport: { ladder: [{ name: 'tcp', peers: [TCP_RELAY] }] } },
        { transportProto: 'udp' },
      ),
    },
  ],
  [
    'firewall_blocked',
    '没能放行',
    { host: { satisfy: async () => [finding('firewall_blocked', '没能放行')] } },
  ],
  ['host_prepare_failed', '没准备好', { host: { satisfy: refusing('没准备好') } }],
  ['helper_unavailable', 'helper 连接断开', { host: { satisfy: refusing('helper 连接断开') } }],
  ['core_spawn_blocked', '组网核心被安全软件或系统策略拦截', { start: 'spawn_failed: Access is denied' }],
])('a start fails as %s and says "%s"', async (errorClass, text, { target = roomTarget(), host, start }) => {
  const { core, overlay } = network(host)
  if (start) core.onStart = refusing(start)
  overlay.want(target)
  await seconds(1)
  expect(overlay.current()).toMatchObject({
    phase: 'failed',
    roomId: '42',
    errorClass,
    error: expect.stringContaining(text),
  })
})

test('the pauses between failed starts grow to a minute, and the user need not sit them out', async () => {
  const { core, overlay } = network()
  const startedAt: number[] = []
  core.onStart = async () => {
    startedAt.push(performance.now() / 1000)
    throw new Error('no')
  }
  overlay.want(roomTarget())
  await seconds(210)
  // The overlay only checks every 2 s whether a pause is over, so a pause of 5 s takes 6 s.
  expect(startedAt.slice(1).map((at, index) => at - startedAt[index]!)).toEqual([6, 6, 6, 10, 20, 40, 60, 60])
  core.onStart = async () => {}
  overlay.retryNow()
  await seconds(2)
  expect(overlay.current().phase).toBe('online')
})

test('a rung that never connects gives way to the next, and the last one to a pause', async () => {
  const { core, overlay, reports } = network()
  core.reaches = () => false
  overlay.want(roomTarget())
  await seconds(28)
  expect(overlay.current()).toMatchObject({ phase: 'connecting', rung: 1, rungName: 'tcp-relay' })
  await seconds(28)
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'timeout', virtualIp: null })
  expect(reports).toMatchObject([{ outcome: 'failed', errorClass: 'timeout', rung: 1 }])

  core.reaches = ({ name }) => name === 'tcp-relay'
  await seconds(40)
  expect(overlay.current()).toMatchObject({ phase: 'degraded', rung: 1 })
})

test('a helper that waits for approval blocks the room until the user has granted it', async () => {
  let pending = true
  const needsApproval = finding('needs_system_approval', '请在系统设置中允许')
  const { core, overlay } = network({
    satisfy: async () => (pending ? [needsApproval] : []),
    approvalPending: async () => pending,
  })
  overlay.want(roomTarget())
  await seconds(30)
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'needs_system_approval' })
  expect(core.starts).toHaveLength(0)
  pending = false
  await seconds(4)
  expect(overlay.current().phase).toBe('online')
})

test('what stopped a try is shown during the next one, but not after a repair that worked', async () => {
  const missing = finding('helper_unavailable')
  const { overlay } = network({
    satisfy: () => new Promise((resolve) => setTimeout(resolve, 3_000, [missing])),
  })
  overlay.want(roomTarget())
  await seconds(10)
  expect(overlay.current()).toMatchObject({ phase: 'preparing', diagnostics: [missing] })
  const maintenance = overlay.beginMaintenance('repair')
  await seconds(3)
  const release = await maintenance
  await release({ ok: true, stage: 'handshake' })
  expect(overlay.current()).toMatchObject({ phase: 'preparing', diagnostics: [] })
})

test('a room that is left while the machine is prepared starts no core', async () => {
  const cancelPreparation = vi.fn()
  const { core, overlay, reports } = network({
    cancelPreparation,
    satisfy: () => new Promise((resolve) => cancelPreparation.mockImplementation(() => resolve([]))),
  })
  overlay.want(roomTarget())
  await seconds(1)
  expect(await overlay.leave()).toMatchObject({ phase: 'off' })
  expect(cancelPreparation).toHaveBeenLastCalledWith(true)
  expect([core.starts, reports]).toEqual([[], []])
})

test('leaving waits for a start under way and takes its core down', async () => {
  const { core, overlay, traces } = network()
  core.onStart = () => new Promise((resolve) => setTimeout(resolve, 5_000))
  overlay.want(roomTarget())
  await seconds(1)
  expect(await overlay.leave('43')).toBeNull()
  const left = overlay.leave('42')
  await seconds(5)
  expect(await left).toMatchObject({ phase: 'off', roomId: null })
  expect([core.running, core.stops, traces.at(-1)]).toEqual([false, 1, 'leave'])
  expect(vi.getTimerCount()).toBe(0)
})

test('a room that is wanted during the start of another waits until that core is down', async () => {
  const { core, overlay } = network()
  core.onStart = () => new Promise((resolve) => setTimeout(resolve, 5_000))
  overlay.want(roomTarget())
  await seconds(1)
  overlay.want(roomTarget({}, { roomId: '43' }))
  await seconds(4)
  expect([core.starts.length, core.stops]).toEqual([2, 1])
  await seconds(8)
  expect(overlay.current()).toMatchObject({ phase: 'online', roomId: '43' })
})

test.each<[string, (core: ScriptedBackend, overlay: OverlayController) => unknown]>([
  ['its core exited', (core) => core.exit()],
  ['it was left a moment ago', (_core, overlay) => void overlay.leave()],
])('a room is not online while the stop takes its time after %s', async (_case, lose) => {
  const { core, overlay } = await online()
  core.onStop = () => new Promise((resolve) => setTimeout(resolve, 30_000))
  lose(core, overlay)
  await seconds(4)
  expect(overlay.want(roomTarget())).toMatchObject({ phase: 'connecting', virtualIp: null, peers: [] })
  await seconds(40)
  expect(overlay.current().phase).toBe('online')
})

test('leaving fails while the core refuses to stop, and works once it does', async () => {
  const { core, overlay } = await online()
  core.onStop = refusing('stuck')
  await expect(overlay.leave()).rejects.toThrow('本机组网尚未停止，请重试退出')
  expect(overlay.current()).toMatchObject({
    phase: 'failed',
    errorClass: 'internal',
    error: 'stuck',
    peers: [],
  })
  core.onStop = async () => {}
  await seconds(2)
  expect(overlay.current().phase).toBe('off')
})

test('quitting takes no longer than its limit while a stop hangs, and nothing is said afterwards', async () => {
  const { core, overlay, phases } = await online()
  core.onStop = () => new Promise(() => {})
  const quit = vi.fn()
  void overlay.shutdown(2_000).then(quit)
  await seconds(1.9)
  expect(quit).not.toHaveBeenCalled()
  await seconds(0.1)
  expect(quit).toHaveBeenCalled()
  expect(phases.at(-1)).toBe('online')
})

test('a failed stop after a network test is said, and made good before the next test', async () => {
  const cleanup = vi.fn(async () => {})
  const { core, overlay } = await online(roomTarget({}, { roomId: 'network-test:1' }), { cleanup })
  core.onStop = refusing('stuck')
  await expect(overlay.shutdown()).rejects.toThrow('stuck')
  expect(cleanup).toHaveBeenCalledTimes(1)
  expect(() => overlay.resetDiagnostics()).toThrow('组网连接仍在清理')
  core.onStop = async () => {}
  await seconds(2)
  overlay.resetDiagnostics()
  expect(overlay.current().phase).toBe('off')
})

test('a history that is forgotten while its room is taken down tells nothing of that room later', async () => {
  const { core, overlay } = await online()
  let stopped!: () => void
  core.onStop = () => new Promise<void>((resolve) => (stopped = resolve))
  const left = overlay.leave('42')
  await seconds(2)
  expect(JSON.stringify(overlay.diagnosticHistory())).toMatch(/"42".*10\.20\.0\./)
  overlay.forgetHistory()
  stopped()
  await left
  expect(JSON.stringify(overlay.diagnosticHistory())).not.toMatch(/"42"|10\.20\.0\./)
})

test.each([
  ['another room', '43', '10.20.0.7', '请等待本机房间网络连接完成'],
  ['an entry node', '42', '10.20.0.9', '对方尚未连接当前房间网络'],
  ['this machine', '42', '10.20.0.1', '对方尚未连接当前房间网络'],
])('a peer test is refused for %s', async (_case, roomId, ip, refusal) => {
  const { core, overlay } = await online(roomTarget(), { testPeer: async () => ({ text: 'ok' }) })
  core.peers = [teammate, { ...teammate, peerRef: '9', virtualIp: '10.20.0.9', entry: true }]
  await seconds(2)
  await expect(overlay.testPeer(roomId, ip)).rejects.toThrow(refusal)
  expect(await overlay.testPeer('42', '10.20.0.7')).toEqual({ text: 'ok' })
})
