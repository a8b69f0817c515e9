import { expect, test, vi } from 'vitest'
import { OverlayController } from '../controller'
import { ManualClock, roomTarget, ScriptedBackend, willingHost } from '../scripted-network.fixture'
import { finding, network, online, refusing, seconds, useFakeTime } from '../watched-room.fixture'

useFakeTime()

test('half a minute online makes up for earlier failures', async () => {
  const { core, overlay } = network()
  core.onStart = refusing('no')
  overlay.want(roomTarget())
  await seconds(50)
  core.onStart = async () => {}
  await seconds(80)
  core.exit()
  await seconds(10)
  expect(overlay.current().phase).toBe('online')
})

test('a core that exits comes back after a pause, and nothing is shown of it meanwhile', async () => {
  const { core, overlay, reports } = await online()
  core.exit(...Array<string>(50).fill('x'.repeat(301)), 'core_failure_kind=unexpected_exit')
  await seconds(2)
  expect(overlay.current()).toMatchObject({
    phase: 'connecting',
    errorClass: 'core_unexpected_exit',
    virtualIp: null,
    peers: [],
  })
  expect(reports.at(-1)).toMatchObject({
    outcome: 'failed',
    elapsedMs: 0,
    coreTail: [...Array<string>(39).fill(`${'x'.repeat(300)}...`), 'core_failure_kind=unexpected_exit'],
  })
  await seconds(4)
  expect(core.starts).toHaveLength(1)
  await seconds(6)
  expect(overlay.current().phase).toBe('online')
})

test('a lost status is said after 30 s, recovered after 60 s, and given up after three tries', async () => {
  const cancelPreparation = vi.fn()
  const { core, overlay, reports } = await online(roomTarget(), { cancelPreparation })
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
  // The user asks for the connection, so the helper may be repaired once more.
  expect(cancelPreparation).toHaveBeenLastCalledWith(true)
  expect(overlay.current().phase).toBe('preparing')
  await seconds(2)
  expect(overlay.current().phase).toBe('online')
  expect(core.starts).toHaveLength(6)
})

test('a room that was given up comes back by itself when its status does', async () => {
  const { core, overlay } = await online()
  core.readable = false
  await seconds(5 * 60)
  expect(overlay.current().errorClass).toBe('status_recovery_exhausted')
  core.readable = true
  await seconds(2)
  expect(overlay.current()).toMatchObject({ phase: 'online', errorClass: '' })
})

test("a rung's time does not run while nobody can see whether it connects", async () => {
  const { core, overlay } = network()
  core.reaches = () => false
  core.readable = false
  overlay.want(roomTarget())
  await seconds(28)
  core.readable = true
  await seconds(20)
  expect(overlay.current()).toMatchObject({ phase: 'connecting', rung: 0 })
})

test('a status that returns brings the same core back, and the report counts only the time away', async () => {
  const { core, overlay, reports } = await online()
  await seconds(600)
  core.readable = false
  await seconds(40)
  core.readable = true
  await seconds(2)
  expect([overlay.current().phase, core.starts.length]).toEqual(['online', 1])
  expect(reports.at(-1)).toMatchObject({ outcome: 'online', elapsedMs: 40_000 })
})

test('a machine that wakes up gets time to find the others again', async () => {
  const clock = new ManualClock()
  const core = new ScriptedBackend()
  const overlay = new OverlayController([core], willingHost(), clock)
  overlay.want(roomTarget())
  await overlay.reconcile()
  await overlay.reconcile()
  // The machine loses its network before it goes to sleep.
  core.reaches = () => false
  await overlay.reconcile()
  clock.pass(3_600_000)
  overlay.diagnosticEvent('system_resume')
  await overlay.reconcile()
  expect([overlay.current().phase, core.stops]).toEqual(['online', 0])
})

test('one failed or endless reading of a core that works takes nothing from the room', async () => {
  const { core, overlay, phases } = await online()
  const read = core.sample
  core.sample = refusing('unreadable')
  await seconds(2)
  expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: 'internal' })
  // The machine sleeps while the status is being read.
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

test.each(['needs_system_approval', 'backend_missing'])(
  'a start that is blocked during a recovery says that %s blocks it',
  async (code) => {
    const { core, host, overlay } = await online()
    core.readable = false
    if (code === 'backend_missing') core.probe = () => [finding(code)]
    else host.satisfy = async () => [finding(code)]
    await seconds(120)
    expect(overlay.current()).toMatchObject({ phase: 'failed', errorClass: code })
  },
)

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
  core.onStart = refusing('failed to listen on tcp://0.0.0.0:11010: address already in use')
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

test('a core that cannot bind its source address starts again without binding, and stays so', async () => {
  const { core, overlay } = await online()
  core.exit('bind addr fail: os error 10049')
  await seconds(4)
  expect(overlay.current().phase).toBe('online')
  core.reaches = ({ name }) => name === 'tcp-relay'
  await seconds(30)
  expect(core.starts.map(({ args }) => args)).toEqual([[], ['--bind-device=false'], ['--bind-device=false']])
})
