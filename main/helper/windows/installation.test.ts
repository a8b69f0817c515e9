import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RepairResult } from '../../../bridge/records/repair'
import { startHelper, type DevHelper } from '../../../dev/helper'
import { createFastClock } from '../../../dev/helper/fast-clock'
import { createHelperLifecycle } from '../lifecycle'
import { createHelperManager, type HelperManager } from '../manager'
import { createWindowsInstallation } from './installation'

// These tests use real sockets and files, which are slow on a busy machine.
const PATIENCE = 30_000
vi.setConfig({ testTimeout: PATIENCE })

let helper: DevHelper
let manager: HelperManager
const serviceState = vi.fn()
const repair = vi.fn<() => Promise<RepairResult>>()
const clock = createFastClock()

beforeEach(async () => {
  vi.resetAllMocks()
  helper = await startHelper({ build: '2.0.0' })
  const lifecycle = createHelperLifecycle()
  manager = createHelperManager({
    platform: 'win32',
    appVersion: '2.0.0',
    address: { endpoint: helper.env.VSL_DEV_HELPER_ENDPOINT!, token: helper.env.VSL_DEV_HELPER_TOKEN },
    isDevSession: false,
    install: (link) =>
      createWindowsInstallation(link, {
        resourceDir: () => 'resources',
        service: 'VostralaHelper',
        serviceState,
        repair,
        lifecycle,
        clock,
      }),
    lifecycle,
    clock,
  })
})
afterEach(async () => {
  await manager.cleanup()
  await helper.stop()
})

const installed: RepairResult = { ok: true, operationId: 'a'.repeat(32), stage: 'installation_evidence' }

test.each<[string, (script: DevHelper['script']) => void, object]>([
  ['answers', () => {}, { ok: true }],
  [
    'is of another version',
    ({ hello }) => (hello.build = '1.0.0'),
    { ok: false, stage: 'version', message: '组网服务版本与客户端不一致，请重新安装客户端' },
  ],
  [
    'stays silent',
    (script) => script.fail('Hello', 'drop', Infinity),
    { ok: false, stage: 'handshake', message: '组网服务已重新安装，但暂时连不上，请重启客户端后再试' },
  ],
])('a repair succeeds only when the helper answers; this one %s', async (_case, prepare, expected) => {
  repair.mockResolvedValue(installed)
  prepare(helper.script)
  const steps: string[] = []
  const result = await manager.repairService(({ stage, state }) => steps.push(`${stage} ${state}`))
  expect(result).toMatchObject(expected)
  expect(steps).toEqual(['handshake running', `handshake ${result.ok ? 'succeeded' : 'failed'}`])
})

test('an unsafe installation is neither repaired nor waited for again until a helper answers', async () => {
  const unsafe = { ok: false, stage: 'install_path', errorCode: 61003, message: '请重新安装' } as const
  repair.mockResolvedValue({ ...unsafe, operationId: 'a'.repeat(32) })
  helper.script.fail('Hello', 'drop', Infinity)
  await manager.repairService()
  await expect(manager.repairService()).resolves.toMatchObject(unsafe)
  await expect(manager.satisfy({}, () => {})).resolves.toMatchObject([
    { message: '请重新安装', fixable: true },
  ])
  expect(repair).toHaveBeenCalledOnce()
  expect(serviceState).not.toHaveBeenCalled()

  helper.script.recover('Hello')
  await expect(manager.satisfy({}, () => {})).resolves.toEqual([])
  await manager.repairService()
  expect(repair).toHaveBeenCalledTimes(2)
})

test('waits for the service at most once in two minutes, unless the wait was cut short', async () => {
  helper.script.fail('Hello', 'drop', Infinity)
  serviceState.mockResolvedValue({ status: 'unavailable' })
  const attempt = () => expect(manager.settleNicMetric()).rejects.toThrow('组网服务未运行')
  await attempt()
  await attempt()
  expect(serviceState).toHaveBeenCalledTimes(1)
  await clock.pause(120_000)
  serviceState.mockImplementation(async () => {
    manager.cancelPreparation()
    return { status: 'unavailable' }
  })
  await attempt()
  await attempt()
  expect(serviceState).toHaveBeenCalledTimes(3)
})

test('a room that is left while the helper is first tried starts no wait for the service', async () => {
  helper.script.fail('Hello', 'drop', Infinity)
  const preparation = manager.satisfy({}, () => {})
  manager.cancelPreparation()
  await expect(preparation).resolves.toMatchObject([{ code: 'helper_unavailable' }])
  expect(serviceState).not.toHaveBeenCalled()
  expect(repair).not.toHaveBeenCalled()
})

test('a repair ends a wait for the old service before it begins', async () => {
  helper.script.fail('Hello', 'drop')
  serviceState.mockImplementation(
    (signal: AbortSignal) =>
      new Promise((resolve) => signal.addEventListener('abort', () => resolve({ status: 'cancelled' }))),
  )
  repair.mockResolvedValue(installed)
  const waiting = expect(manager.settleNicMetric()).rejects.toThrow('组网服务未运行')
  await vi.waitFor(() => expect(serviceState).toHaveBeenCalled(), PATIENCE)
  await expect(manager.repairService()).resolves.toMatchObject({ ok: true })
  await waiting
  expect(manager.available()).toBe(true)
})
