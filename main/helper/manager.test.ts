import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RepairResult } from '../../bridge/records/repair'
import { startHelper, type DevHelper } from '../../dev/helper'
import { createFastClock } from '../../dev/helper/fast-clock'
import { normalizeCoreStatus } from './core-status'
import type { Installation } from './installation'
import { createHelperLifecycle } from './lifecycle'
import type { HelperLink } from './link'
import { createHelperManager, type HelperManager, type HelperManagerDeps } from './manager'

// These tests use real sockets and files, which are slow on a busy machine.
const PATIENCE = 30_000
vi.setConfig({ testTimeout: PATIENCE })

let helper: DevHelper
let managers: HelperManager[] = []

beforeEach(async () => {
  helper = await startHelper({ peers: () => [{ virtualIp: '10.126.126.101', nickname: '阿禾', lossPct: 2 }] })
})
afterEach(async () => {
  vi.useRealTimers()
  await Promise.all(managers.splice(0).map((manager) => manager.cleanup().catch(() => {})))
  await helper.stop()
})

const address = () => ({
  endpoint: helper.env.VSL_DEV_HELPER_ENDPOINT!,
  token: helper.env.VSL_DEV_HELPER_TOKEN,
})

function manage(deps: Partial<HelperManagerDeps> = {}) {
  const lifecycle = createHelperLifecycle()
  const manager = createHelperManager({
    platform: 'linux',
    appVersion: '1.0.0',
    address: address(),
    isDevSession: false,
    lifecycle,
    ...deps,
  })
  managers.push(manager)
  return {
    manager,
    stops: () => lifecycle.helperLifecycleHistory().filter(({ stage }) => stage === 'core_stop'),
  }
}

/** Makes an installation in which the test replaces the connect or the repair. */
const installed =
  (installation: Partial<Installation>) =>
  (link: HelperLink): Installation => ({ doConnect: () => link.tryOpen(), ...installation })

const start = (manager: HelperManager) =>
  manager.startCore('zivevu', {}, { name: 'direct', peers: [] }, false, false)
const targetOf = ({ attemptId, pid, instanceId }: Awaited<ReturnType<typeof start>>) => ({
  attemptId: attemptId!,
  pid,
  instanceId,
})

test('prepares the machine, runs a core, shows its members and stops it', async () => {
  const { manager, stops } = manage({ isDevSession: true })
  const progress: string[] = []
  await manager.initialize()
  await expect(manager.satisfy({ ip_broadcast: true }, (text) => progress.push(text))).resolves.toEqual([])
  expect(progress).toEqual([
    '正在连接组网服务',
    '正在检查本机网络环境',
    '正在抑制「发现新网络」弹窗',
    '正在为组网放行防火墙',
  ])
  const status = await start(manager)
  expect(status).toMatchObject({ running: true, rpcPort: 15_888 })
  await vi.waitFor(async () => {
    const sample = await manager.sampleCore()
    expect(sample?.peers?.map(({ hostname, cost, loss_rate }) => [hostname, cost, loss_rate])).toEqual([
      ['本机', 'Local', '-'],
      ['PublicServer_dev', 'p2p', '-'],
      ['阿禾', 'p2p', '0.020'],
    ])
  }, PATIENCE)
  await manager.stopCore(targetOf(status))
  expect(helper.script.isCoreRunning()).toBe(false)
  expect(stops()).toMatchObject([{ result: 'confirmed' }])
})

test('an exit of an earlier attempt is not taken for this one', async () => {
  const { manager } = manage()
  await start(manager)
  helper.script.crashCore(['panicked at somewhere'], 'core_panic')
  await expect(manager.sampleCore()).resolves.toMatchObject({
    status: { running: false, exit: { reason: 'core_panic', requested: false } },
  })
  const stale = { running: true, attempt_id: 'second', exit: { attempt_id: 'first', reason: 'core_panic' } }
  expect(normalizeCoreStatus(stale)).not.toHaveProperty('exit')
})

test('a sample that fails costs the connection, an unreadable member table does not', async () => {
  const { manager } = manage()
  const status = { running: true, tail: ['still here'] }
  helper.script.fail('Sample', { result: { status, peers: 'none' } })
  await expect(manager.sampleCore()).resolves.toMatchObject({ status, peers: null })
  helper.script.fail('Sample', { result: { status, peers: [{ result: [{ id: 7, cost: 'Local' }] }] } })
  await expect(manager.sampleCore()).resolves.toMatchObject({ peers: [{ id: '7', cost: 'Local', ipv4: '' }] })
  helper.script.fail('Sample', { error: '读取失败' })
  await expect(manager.sampleCore()).rejects.toThrow('读取失败')
  expect([manager.available(), manager.helperBuild()]).toEqual([false, ''])
})

test('asks nothing of a handshake but the methods', async () => {
  const { manager } = manage()
  helper.script.fail('Hello', { result: { methods: helper.script.hello.methods } })
  await manager.initialize()
  expect(manager.available()).toBe(true)
})

test('says what is wrong where nothing can be repaired', async () => {
  const { manager: developer } = manage({ isDevSession: true, address: { endpoint: '/nowhere/helper.sock' } })
  await expect(developer.initialize()).rejects.toThrow('开发 Helper 连接失败，请重新运行 dev:client')

  const { manager } = manage()
  helper.script.hello.methods = ['Hello', 'Satisfy']
  await expect(manager.satisfy({}, () => {})).resolves.toMatchObject([
    { code: 'helper_unavailable', message: '组网服务版本过旧，请重新安装客户端以更新服务', fixable: false },
  ])
  await expect(manager.repairService()).resolves.toMatchObject({ ok: false })
})

test('who may act on the system never settles for a connect that may not', async () => {
  const connects: boolean[] = []
  const release: ((connected: boolean) => void)[] = []
  const doConnect = (activate: boolean) => {
    connects.push(activate)
    return new Promise<boolean>((resolve) => release.push(resolve))
  }
  const { manager } = manage({ install: installed({ doConnect }) })
  const passive = [manager.diagnose({}), manager.diagnose({})]
  const active = [manager.settleNicMetric(), manager.settleNicMetric()]
  const refusals = active.map((call) => expect(call).rejects.toThrow('组网服务未连接'))
  await vi.waitFor(() => expect(release).toHaveLength(1), PATIENCE)
  release[0]!(false)
  await Promise.all(passive)
  await vi.waitFor(() => expect(release).toHaveLength(2), PATIENCE)
  const joining = manager.diagnose({})
  release[1]!(false)
  await Promise.all([...refusals, joining])
  expect(connects).toEqual([false, true])
})

test.each<[string, Partial<RepairResult>, object]>([
  ['works', { ok: true }, []],
  [
    'is declined',
    { ok: false, cancelled: true, message: '没有授权' },
    [{ message: '没有授权', fixable: true }],
  ],
  ['fails', { ok: false, message: '修复失败' }, [{ message: '修复失败', fixable: true }]],
])('on Windows a missing service is repaired once; the repair %s', async (_case, result, findings) => {
  let isRepaired = false
  const repair = vi.fn(async () => {
    isRepaired = result.ok === true
    return { stage: 'handshake', ...result } as RepairResult
  })
  const install = (link: HelperLink): Installation => ({
    doConnect: async () => isRepaired && link.tryOpen(),
    repair,
  })
  const { manager } = manage({ platform: 'win32', install })
  const progress: string[] = []
  await expect(manager.satisfy({}, (text) => progress.push(text))).resolves.toMatchObject(findings)
  expect(progress.slice(0, 2)).toEqual(['正在连接组网服务', '正在修复组网服务'])
  expect(repair).toHaveBeenCalledOnce()
})

test.each<[string, Partial<RepairResult>, (manager: HelperManager) => Promise<unknown>]>([
  ['was declined', { cancelled: true, message: '没有授权' }, (manager) => manager.satisfy({}, () => {})],
  ['failed', { message: '请重启电脑' }, (manager) => manager.satisfy({}, () => {})],
  ['failed in the user’s own hands', {}, (manager) => manager.repairService()],
])('after a repair that %s the room asks for no other by itself', async (_case, result, repairOnce) => {
  const repair = vi.fn(async (): Promise<RepairResult> => ({ ok: false, stage: 'elevation', ...result }))
  let isRunning = false
  const install = (link: HelperLink): Installation => ({
    doConnect: async () => isRunning && link.tryOpen(),
    repair,
  })
  const { manager } = manage({ platform: 'win32', install })
  await repairOnce(manager)
  await expect(manager.satisfy({}, () => {})).resolves.toMatchObject([
    { message: result.message ?? '组网服务未运行，点击「修复组网服务」重新安装', fixable: true },
  ])
  expect(repair).toHaveBeenCalledOnce()
  // The room connects in another way, for example because its host has chosen the relay.
  manager.cancelPreparation()
  await manager.satisfy({}, () => {})
  expect(repair).toHaveBeenCalledOnce()
  manager.cancelPreparation(true)
  await manager.satisfy({}, () => {})
  expect(repair).toHaveBeenCalledTimes(2)

  async function comeAndGo() {
    isRunning = true
    await manager.satisfy({}, () => {}).catch(() => {})
    isRunning = false
    await manager.satisfy({}, () => {})
  }
  // The service fails at every request. If each failure led to a repair, the administrator prompt would come back.
  helper.script.fail('Satisfy', 'drop')
  await comeAndGo()
  expect(repair).toHaveBeenCalledTimes(2)
  await comeAndGo()
  expect(repair).toHaveBeenCalledTimes(3)
})

test("a cancel by the other network doesn't turn a helper that answers into one that is missing", async () => {
  const { manager } = manage()
  await expect(manager.satisfy({}, () => manager.cancelPreparation())).resolves.toEqual([])
})

test('a preparation that nobody wants any more starts no repair', async () => {
  const repair = vi.fn()
  const doConnect = async () => {
    manager.cancelPreparation()
    return false
  }
  const { manager } = manage({ platform: 'win32', install: installed({ doConnect, repair }) })
  await expect(manager.satisfy({}, () => {})).resolves.toMatchObject([{ fixable: true }])
  expect(repair).not.toHaveBeenCalled()
})

test('connects wait for a repair, and callers of a repair share it', async () => {
  let finish!: (result: RepairResult) => void
  const repair = vi.fn(() => new Promise<RepairResult>((resolve) => (finish = resolve)))
  const doConnect = vi.fn(async () => false)
  const { manager } = manage({ platform: 'win32', install: installed({ doConnect, repair }) })
  const repairs = [manager.repairService(), manager.repairService()]
  const diagnosis = manager.diagnose({})
  expect(doConnect).not.toHaveBeenCalled()
  finish({ ok: true, stage: 'handshake' })
  await expect(Promise.all(repairs)).resolves.toMatchObject([{ ok: true }, { ok: true }])
  await diagnosis
  expect(doConnect).toHaveBeenCalledOnce()
  expect(repair).toHaveBeenCalledOnce()
})

test('knows when the user has allowed what the helper asked for', async () => {
  const { manager } = manage()
  helper.script.needsApproval = true
  await expect(manager.satisfy({}, () => {})).resolves.toMatchObject([{ code: 'needs_system_approval' }])
  await expect(manager.approvalPending()).resolves.toBe(true)
  helper.script.fail('Diagnose', { error: 'busy' })
  await expect(manager.approvalPending()).resolves.toBe(true)
  helper.script.needsApproval = false
  await expect(manager.approvalPending()).resolves.toBe(false)
})

test('a room does not wait for the approval of a helper that is gone, which only a new try would start', async () => {
  const { manager } = manage()
  helper.script.needsApproval = true
  await manager.satisfy({}, () => {})
  await helper.stop()
  await expect.poll(manager.approvalPending).toBe(false)
  await expect(manager.satisfy({}, () => {})).resolves.toMatchObject([{ code: 'helper_unavailable' }])
})

test('an old helper is never told to stop a core that somebody else may have started', async () => {
  helper.script.hello.methods = helper.script.hello.methods.filter((name) => name !== 'StopOverlayForAttempt')
  const { manager, stops } = manage()
  const status = await start(manager)
  await manager.stopCore(targetOf(status))
  expect(helper.script.isCoreRunning()).toBe(false)

  const second = await start(manager)
  helper.script.dropConnections()
  await vi.waitFor(() => expect(manager.available()).toBe(false), PATIENCE)
  await expect(manager.stopCore(targetOf(second))).rejects.toThrow('本机组网尚未停止，请重试退出')
  expect(helper.script.isCoreRunning()).toBe(true)
  expect(stops().map(({ result }) => result)).toEqual(['confirmed', 'scope_unavailable', 'failed'])
})

test.each([
  ['StopOverlay', false, true],
  ['StopOverlayForAttempt', true, false],
])('after a %s without an answer the connection is kept: %3$s', async (method, hasTarget, isKept) => {
  const { manager } = manage()
  const status = await start(manager)
  helper.script.fail(method, 'hang')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const stop = expect(manager.stopCore(hasTarget ? targetOf(status) : undefined)).rejects.toThrow(
    `${method} 超时`,
  )
  while (helper.script.calls.at(-1)?.method !== method) await new Promise(setImmediate)
  await vi.advanceTimersByTimeAsync(45_000)
  await stop
  expect(manager.available()).toBe(isKept)
})

test('a stop without a helper says that nothing is confirmed', async () => {
  const { manager, stops } = manage({ clock: createFastClock() })
  const status = await start(manager)
  await helper.stop()
  await expect(manager.stopCore(targetOf(status))).rejects.toThrow('无法连接组网服务，未能确认组网核心已停止')
  expect(stops()).toMatchObject([{ result: 'helper_unavailable' }])
})

test('tests the way to a member, but not for ever', async () => {
  const { manager } = manage()
  await expect(manager.testPeer('10.126.126.101')).resolves.toMatchObject({ passed: 2, failed: 0 })
  helper.script.fail('NettestResult', { result: { running: true, id: 1 } }, Infinity)
  const { manager: impatient } = manage({ clock: createFastClock() })
  await expect(impatient.testPeer('10.126.126.101')).rejects.toThrow('网络测试超时，请稍后重试')
})
