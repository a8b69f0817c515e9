import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OverlayFinding, OverlayJoinReport, OverlayTarget } from '../../bridge'
import type { OverlayHost } from './backend'
import { OverlayController } from './controller'
import { roomTarget, ScriptedBackend, UDP_RELAY, TCP_RELAY, willingHost } from './scripted-network'

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T12:00:00Z') })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)

function network(changes: Partial<OverlayHost> = {}) {
  const core = new ScriptedBackend()
  const host = { ...willingHost(), ...changes }
  const overlay = new OverlayController([core], host)
  const reports: OverlayJoinReport[] = []
  const traces: string[] = []
  const phases: string[] = []
  overlay.on('report', (report) => reports.push(report))
  overlay.on('trace', ({ kind }) => traces.push(kind.slice('net.'.length)))
  overlay.on('state', ({ phase }) => {
    if (phases.at(-1) !== phase) phases.push(phase)
  })
  return { core, host, overlay, reports, traces, phases }
}

async function online(target: OverlayTarget = roomTarget(), changes: Partial<OverlayHost> = {}) {
  const room = network(changes)
  room.overlay.want(target)
  await seconds(2)
  expect(room.overlay.current().phase).toBe('online')
  return room
}

const finding = (code: string, message = code): OverlayFinding => ({
  code,
  severity: 'error',
  message,
  fixable: false,
})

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

test('a core that exits comes back after a pause, and nothing is shown of it meanwhile', async () => {
  const { core, overlay, reports } = await online()
  core.exit('core_failure_kind=unexpected_exit')
  await seconds(2)
  expect(overlay.current()).toMatchObject({
    phase: 'connecting',
    errorClass: 'core_unexpected_exit',
    virtualIp: null,
    peers: [],
  })
  expect(reports.at(-1)).toMatchObject({ outcome: 'failed', elapsedMs: 0 })
  await seconds(4)
  expect(core.starts).toHaveLength(1)
  await seconds(6)
  expect(overlay.current().phase).toBe('online')
})

test('a lost status is said after 30 s, recovered after 60 s, and given up after three tries', async () => {
  const { core, overlay, reports } = await online()
  core.readable = false
  await seconds(28)
  expect(overlay.current().phase).toBe('online')
  await seconds(4)
  expect(overlay.current()).toMatchObject({ phase: 'unknown', errorClass: 'status_unavailable', peers: [] })
  await seconds(30)
  expect(overlay.current()).toMatchObject({ phase: 'connecting', errorClass: 'status_recovering' })
  core.readable = true
  await seconds(10)
  expect(overlay.current().phase).toBe('online')
  expect(reports.at(-1)).toMatchObject({ outcome: 'online' })

  await seconds(30)
  core.readable = false
  await seconds(5 * 60)
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'status_recovery_exhausted' })
  expect(core.starts).toHaveLength(5)

  core.readable = true
  overlay.want(roomTarget(), true)
  expect(overlay.current().phase).toBe('preparing')
  await seconds(2)
  expect(overlay.current().phase).toBe('online')
  expect(core.starts).toHaveLength(6)
})

test('one failed or endless reading of a core that works takes nothing from the room', async () => {
  const { core, overlay, phases } = await online()
  const read = core.sample
  core.sample = async () => {
    throw new Error('unreadable')
  }
  await seconds(2)
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'internal' })
  // The machine sleeps while it reads.
  core.sample = () => new Promise((resolve) => setTimeout(resolve, 130_000, null))
  await seconds(132)
  core.sample = read
  await seconds(4)
  expect(overlay.current()).toMatchObject({ phase: 'online', errorClass: '' })
  expect([core.starts.length, phases.includes('unknown')]).toEqual([1, false])
})

test.each([
  ['a guest', {}, 8, 'online', 14, 'connecting'],
  ['a host', { isHost: true }, 28, 'online', 34, 'connecting'],
])(
  '%s keeps the room through a short loss of transport',
  async (_who, choices, short, during, long, after) => {
    const { core, overlay, traces } = await online(roomTarget({}, choices))
    core.reaches = () => false
    await seconds(short)
    expect(overlay.current().phase).toBe(during)
    await seconds(long - short)
    expect(overlay.current().phase).toBe(after)
    expect(traces).toContain('transport_lost')
  },
)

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

test('a start that is blocked during a recovery says what blocks it', async () => {
  let findings: OverlayFinding[] = []
  const { core, overlay } = await online(roomTarget(), { satisfy: async () => findings })
  core.readable = false
  findings = [finding('needs_system_approval')]
  await seconds(120)
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'needs_system_approval' })
})

test('missing core files hold the room back until they are there again', async () => {
  const { core, overlay } = await online()
  core.probe = () => [finding('backend_missing', '缺少组网组件')]
  core.exit()
  await seconds(60)
  expect(overlay.current()).toMatchObject({
    phase: 'failed',
    errorClass: 'backend_missing',
    error: '缺少组网组件',
  })
  expect(core.starts).toHaveLength(1)
  core.probe = () => []
  await seconds(4)
  expect(overlay.current().phase).toBe('online')
})

test('a port conflict is cleaned up once, and the core then chooses its ports', async () => {
  const cleanup = vi.fn(async () => {})
  const { core, overlay } = network({ cleanup })
  core.onStart = async () => {
    throw new Error('failed to listen on tcp://0.0.0.0:11010: address already in use')
  }
  overlay.want(roomTarget())
  await seconds(1)
  expect(core.starts.map((start) => start.randomizePort)).toEqual([false, true])
  expect(cleanup).toHaveBeenCalledTimes(1)
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'port_conflict' })
  expect(overlay.current().diagnostics[0]?.message).toContain('tcp://0.0.0.0:11010')
})

test('a rung that times out is tried again with the remedy that the core knows, once', async () => {
  const { core, overlay, traces } = network()
  core.reaches = () => false
  core.connectivityFallback = () => ({ reason: 'windows_bind_timeout', args: ['--bind-device=false'] })
  overlay.want(roomTarget())
  await seconds(28)
  expect(core.starts.map(({ rung, args }) => [rung, args])).toEqual([
    ['udp', []],
    ['udp', ['--bind-device=false']],
  ])
  await seconds(28)
  expect(core.starts.at(-1)).toMatchObject({ rung: 'tcp-relay', args: [] })
  expect(traces).toContain('connection_fallback_result')
})

const lossy = { rtt_ms: 60, p95_ms: 300, jitter_ms: 9, loss_pct: 12, up_loss_pct: 0, sent: 50, received: 44 }
const measured = (sent: number) => ({
  qualityConfigure: async () => ({ anchor: null, node: lossy, listening: true }),
  qualityProbeTcp: async () => ({ sent, loss_pct: 0, rtt_ms: 50 }),
})
const qualityLease = { quality: { peer_port: 4000, echo: ['r1.example:7'] } }

test('a room that loses too much on UDP moves onto TCP without being dropped', async () => {
  const mixed = { name: 'mixed', peers: [UDP_RELAY, TCP_RELAY] }
  const target = roomTarget({ ...qualityLease, transport: { ladder: [mixed] } }, { isHost: true })
  const { core, overlay, reports } = await online(target, measured(3))
  await seconds(40)
  expect(core.swaps).toEqual([{ add: [], remove: [UDP_RELAY] }])
  expect(overlay.current()).toMatchObject({ phase: 'degraded', rungName: 'mixed' })
  expect([core.starts.length, core.stops]).toEqual([1, 0])
  expect(reports).toHaveLength(2)
})

test.each([
  ['a forced relay restarts on TCP and stays there', { forced_relay: true }, {}, ['udp', 'tcp-relay']],
  ['a host is never restarted', { forced_relay: true }, { isHost: true }, ['udp']],
  ['too few answers over TCP change nothing', { forced_relay: true }, { sent: 2 }, ['udp']],
])('without a hot swap, %s', async (_case, transport, { sent = 3, ...choices }: any, rungs) => {
  const ladder = roomTarget().lease.transport.ladder
  const target = roomTarget({ ...qualityLease, transport: { ladder, ...transport } }, choices)
  const { core, overlay } = await online(target, measured(sent))
  core.updateConnectors = async () => false
  await seconds(100)
  expect(core.starts.map((start) => start.rung)).toEqual(rungs)
  expect(overlay.current().phase).toBe(rungs.length > 1 ? 'degraded' : 'online')
})

test('a rotation of relays keeps the core, and the state names the new epoch', async () => {
  const { core, overlay } = await online()
  const ladder = [{ name: 'udp', peers: ['udp://r2.example:11010'], proto: 'udp' as const }]
  overlay.want(roomTarget({ epoch: 2, transport: { ladder } }))
  await seconds(1)
  expect(core.swaps).toEqual([{ add: ['udp://r2.example:11010'], remove: [UDP_RELAY] }])
  expect(overlay.current()).toMatchObject({ phase: 'online', epoch: 2 })

  overlay.want(roomTarget({ epoch: 3, config: { network_name: 'other' } }))
  await seconds(2)
  expect(core.starts).toHaveLength(2)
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

test('leaving fails while the core refuses to stop, and works once it does', async () => {
  const { core, overlay } = await online()
  core.onStop = async () => {
    throw new Error('stuck')
  }
  await expect(overlay.leave()).rejects.toThrow('本机组网尚未停止，请重试退出')
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'internal', error: 'stuck' })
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
  const { core, overlay } = await online(roomTarget({}, { roomId: 'network-test:1' }))
  core.onStop = async () => {
    throw new Error('stuck')
  }
  await expect(overlay.shutdown()).rejects.toThrow('stuck')
  expect(() => overlay.resetDiagnostics()).toThrow('组网连接仍在清理')
  core.onStop = async () => {}
  await seconds(2)
  overlay.resetDiagnostics()
  expect(overlay.current().phase).toBe('off')
})

test('a window that fails to take a state does not disturb the room', async () => {
  const { overlay } = network()
  overlay.on('state', () => {
    throw new Error('Object has been destroyed')
  })
  overlay.want(roomTarget())
  await seconds(4)
  expect(overlay.current()).toMatchObject({ phase: 'online', errorClass: '' })
})

test.each([
  ['another room', '43', '10.20.0.7', '请等待本机房间网络连接完成'],
  ['an entry node', '42', '10.20.0.9', '对方尚未连接当前房间网络'],
  ['this machine', '42', '10.20.0.1', '对方尚未连接当前房间网络'],
])('a peer test is refused for %s', async (_case, roomId, ip, refusal) => {
  const { overlay } = await online(roomTarget(), { testPeer: async () => ({ text: 'ok' }) })
  await expect(overlay.testPeer(roomId, ip)).rejects.toThrow(refusal)
  expect(await overlay.testPeer('42', '10.20.0.7')).toEqual({ text: 'ok' })
})
