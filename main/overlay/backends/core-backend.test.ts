/*
 * Runs CoreBackend against a mocked helper host, and checks the overlay info and the mock backend
 * beside it. The function core() wires a backend to that host, to a clock that only moves through
 * pass(), and to a temporary resource directory. Tests start the backend, script the next reply of
 * the host, and read what sample(), alive(), tail() or the next start makes of it. The components
 * test fills the shared directory step by step, so its order of writes matters.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { CoreHost, CorePeerRow, CoreStatus } from '../../helper/core-status'
import { systemClock } from '../../system/clock'
import { runProcess } from '../../system/process-runner'
import { overlayInfo } from '../overlay-info'
import { roomTarget, UDP_RELAY } from '../scripted-network.fixture'
import { CoreBackend, type CoreBackendDeps } from './core-backend'
import { MockBackend } from './mock-backend'

/**
 * Begins empty, so the components count as missing until a test writes them.
 */
const directory = mkdtempSync(path.join(tmpdir(), 'net-core-'))
afterAll(() => rmSync(directory, { recursive: true }))
// A start prints a line when the status has an RPC port, as `running` does.
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))

/**
 * The default reply to both a start and a sample. Its attemptId, pid and instanceId make up the
 * target that a stop must name.
 */
const running: CoreStatus = {
  running: true,
  pid: 7,
  tail: [],
  rpcPort: 15888,
  jobError: '',
  argv: ['core', '--name', 'my room'],
  attemptId: 'a1',
  instanceId: 'i1',
}
/**
 * Cells are text, as in the core's table. A '-' reads as no value, and the default cost counts as
 * a reached peer.
 */
const row = (fields: Partial<CorePeerRow>): CorePeerRow => ({
  id: '1',
  ipv4: '',
  hostname: '',
  lat_ms: '-',
  loss_rate: '-',
  cost: 'relay(2)',
  nat_type: '',
  rx_bytes: '',
  tx_bytes: '',
  ...fields,
})
const local = row({ cost: 'Local', ipv4: '10.20.0.1' })

function core(deps: Partial<CoreBackendDeps> = {}) {
  // Starts at 1000 ms, and is read anew through the closure at each call of now().
  let now = 1000
  const host = {
    startCore: vi.fn<CoreHost['startCore']>(async () => running),
    stopCore: vi.fn<CoreHost['stopCore']>(async () => {}),
    updateConnectors: vi.fn<CoreHost['updateConnectors']>(async () => null),
    sampleCore: vi.fn<CoreHost['sampleCore']>(async () => ({ status: running, peers: [local] })),
    available: () => true,
    helperBuild: () => '1.0.0',
  }
  const backend = new CoreBackend({
    host,
    resourceDir: () => directory,
    platform: 'linux',
    canRepair: false,
    // Only this address counts as bound, which makes virtualIpReady true for the `local` row.
    hasLocalVirtualIp: (ip) => ip === '10.20.0.1',
    clock: { ...systemClock, now: () => now },
    ...deps,
  })
  const start = (args: string[] = []) =>
    backend.start({}, roomTarget().lease.transport.ladder[0]!, false, false, args)
  return { host, backend, start, pass: (ms: number) => (now += ms) }
}

test('reads the peer table as it is printed', async () => {
  const { host, backend, start } = core()
  await start()
  const peers = [
    local,
    row({
      id: '2',
      ipv4: '10.20.0.2',
      hostname: '阿二',
      cost: 'p2p',
      lat_ms: '12.4',
      loss_rate: '0.05',
      rx_bytes: '1.2 MiB',
      tx_bytes: '5 kB',
    }),
    row({ id: '3', hostname: 'PublicServer_cn', loss_rate: '5', rx_bytes: '100', tx_bytes: '3 B' }),
  ]
  // Received bytes: '1.2 MiB' gives 1,200,000, and '100' has no unit letter B and gives 0. Sent
  // bytes: 5,000 + 3 = 5,003. A loss of '0.05' is a fraction and '5' is a percentage, so both
  // become 5.
  host.sampleCore.mockResolvedValueOnce({ status: running, peers })
  expect(await backend.sample()).toMatchObject({
    virtualIp: '10.20.0.1',
    virtualIpReady: true,
    transportConnected: true,
    coreAttemptId: 'a1',
    rxBytes: 1_200_000,
    txBytes: 5_003,
    peers: [
      { nickname: '阿二', link: 'p2p', latencyMs: 12, lossPct: 5, entry: false },
      { nickname: 'PublicServer_cn', link: 'relay', latencyMs: null, lossPct: 5, entry: true },
    ],
  })
})

test('a status that cannot be read is neither alive nor dead', async () => {
  const { host, backend, start } = core()
  await start()
  // A rejected call says nothing about the core, so alive() has to be null and not false.
  host.sampleCore.mockRejectedValueOnce(new Error('helper 连接断开'))
  expect([await backend.sample(), backend.alive()]).toEqual([null, null])
  const exit = { attemptId: 'a1', pid: 7, reason: 'core_panic', exitCode: 1, requested: false, at: '' }
  // This reply is readable and says that the core has ended, so alive() turns false. The exit
  // wasn't requested and has a telling reason, so tail() adds it as a line.
  host.sampleCore.mockResolvedValueOnce({ status: { ...running, running: false, exit }, peers: [] })
  expect([await backend.sample(), backend.alive()]).toEqual([null, false])
  expect(backend.tail()).toEqual(['core_failure_kind=core_panic'])
})

test('a stop that failed is made up for before the next start', async () => {
  const { host, backend, start } = core()
  await start()
  // Only the first stop fails. The second start must repeat it with the same target before it
  // starts a core, hence two equal calls.
  host.stopCore.mockRejectedValueOnce(new Error('timeout'))
  await expect(backend.stop()).rejects.toThrow('timeout')
  expect(backend.alive()).toBeNull()
  await start()
  expect(host.stopCore.mock.calls).toEqual([
    [{ attemptId: 'a1', pid: 7, instanceId: 'i1' }],
    [{ attemptId: 'a1', pid: 7, instanceId: 'i1' }],
  ])
  expect(host.startCore).toHaveBeenCalledTimes(2)
})

/**
 * The first line is the failed bind and the second the timeout; slice(1) leaves the timeout alone.
 */
const timeouts = ['tcp: bind addr fail: os error 10049', `connect timeout ${UDP_RELAY}`]
// The columns are the case, the platform, the log tail, the user's arguments, the wait in ms, and
// whether the fallback is offered. The wait of 31,000 ms is just over the 30,000 ms for which a
// sign stays fresh.
test.each([
  ['both signs within half a minute', 'win32', timeouts, [], 0, true],
  ['one sign alone', 'win32', timeouts.slice(1), [], 0, false],
  ['old signs', 'win32', timeouts, [], 31_000, false],
  ['arguments of the user', 'win32', timeouts, ['--mtu', '1200'], 0, false],
  ['another system', 'darwin', timeouts, [], 0, false],
] as const)('a bind problem with %s', async (_case, platform, tail, args, wait, isOffered) => {
  const { host, backend, start, pass } = core({ platform })
  await start([...args])
  // The local row is the only one, so no reached peer refutes the evidence.
  host.sampleCore.mockResolvedValue({ status: { ...running, tail: [...tail] }, peers: [local] })
  await backend.sample()
  pass(wait)
  expect(backend.connectivityFallback() !== null).toBe(isOffered)
  // Starts without arguments of its own, so any that arrive at the host come from the remembered
  // fallback.
  await start()
  expect(host.startCore.mock.lastCall?.[5]).toEqual(isOffered ? ['--bind-device=false'] : [])
  // Moves the clock exactly to the end of the fallback period, which no longer counts as inside
  // it.
  pass(600_000)
  await start()
  expect(host.startCore.mock.lastCall?.[5]).toEqual([])
})

test('the components are complete only together, and the core tells its version', async () => {
  const { host, backend } = core({ canRepair: true })
  const info = () =>
    overlayInfo({
      host,
      resourceDir: () => directory,
      platform: 'linux',
      // Runs the component through Node, so a plain script can play the core on any system.
      run: (program, args, options) => runProcess(process.execPath, [program, ...args], options),
      recordProbeFailure,
    })
  // info() reads this constant only when it is called, so the first call has to come after this
  // line.
  const recordProbeFailure = vi.fn()
  expect(await info()).toMatchObject({ coreInstalled: false, coreVersion: null, helperVersion: '1.0.0' })

  const file = path.join(directory, 'vostrala-netcore')
  writeFileSync(file, 'console.log("netcore v2.4.1-beta")')
  expect(backend.probe()).toMatchObject([{ code: 'backend_missing', fixable: true }])
  // An empty file is enough, because probe() only checks that the file exists.
  writeFileSync(path.join(directory, 'vostrala-netcli'), '')
  expect(backend.probe()).toEqual([])
  expect(await info()).toMatchObject({ coreInstalled: true, coreVersion: '2.4.1-beta' })

  // A core that exits with an error yields no version, and the failure has to be recorded.
  writeFileSync(file, 'process.exit(3)')
  expect((await info()).coreVersion).toBeNull()
  expect(recordProbeFailure).toHaveBeenCalledWith('core_version', expect.anything())
})

test('the mock backend warns of itself and gives an address to a lease with a token', async () => {
  const mock = new MockBackend()
  const rung = { name: 'local', peers: [] }
  expect(mock.probe()).toMatchObject([{ code: 'mock_backend', severity: 'warn' }])
  await expect(mock.start({}, rung)).rejects.toThrow('租约里缺少组网凭据')
  await mock.start({ token: 't', segment: '10.7.0' }, rung)
  expect((await mock.sample())?.virtualIp).toMatch(/^10\.7\.0\.\d+$/)
  await mock.stop()
  expect([mock.alive(), await mock.sample()]).toEqual([false, null])
})
