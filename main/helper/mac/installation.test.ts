import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startHelper, type DevHelper } from '../../../dev/helper'
import { createFastClock } from '../../../dev/helper/fast-clock'
import type { MacReadonlySnapshot } from '../evidence/mac-deep-snapshot'
import type { RepairProgress } from '../installation'
import { createHelperLifecycle } from '../lifecycle'
import { createHelperManager, type HelperManager } from '../manager'
import { createMacInstallation } from './installation'
import { createHelperRegistration } from './registration'
import { DaemonStatus, type NativeResult, type SmAppService } from './sm-app-service'

// These tests use real sockets and files, which are slow on a busy machine.
vi.setConfig({ testTimeout: 30_000 })

const PLIST = 'com.vostrala.client.helper.plist'
const DOMAIN = 'SMAppServiceErrorDomain'
const STUCK = { status: 'present', state: 'spawn scheduled', last_exit_code: 78, runs: 1 }

let helper: DevHelper
let folder: string
let manager: HelperManager | undefined

beforeEach(async () => {
  helper = await startHelper({ build: '2.0.0' })
  helper.script.hello.platform = 'darwin'
  folder = await mkdtemp(path.join(tmpdir(), 'vsl-mac-'))
  await mkdir(path.join(folder, 'Resources'))
  await mkdir(path.join(folder, 'Library/LaunchDaemons'), { recursive: true })
  await writeFile(path.join(folder, 'Resources/vostrala-helper'), 'helper 2.0.0')
  await writeFile(path.join(folder, 'Library/LaunchDaemons', PLIST), '<plist/>')
})
afterEach(async () => {
  await manager?.cleanup().catch(() => {})
  await helper.stop()
  await rm(folder, { recursive: true, force: true })
})

const createRegistration = () =>
  createHelperRegistration(path.join(folder, 'Resources'), PLIST, path.join(folder, 'registration.json'))

/** A stand-in for the part of macOS that manages the daemon. Tests replace what its calls return. */
function createSystem(status: number) {
  return {
    status,
    launchd: { status: 'missing' } as NonNullable<MacReadonlySnapshot['launchd']>,
    onRegister: (): NativeResult => ({ ok: true, status: DaemonStatus.Enabled }),
    onUnregister: async (): Promise<NativeResult> => ({ ok: true }),
    calls: [] as string[],
  }
}

function manage(system: ReturnType<typeof createSystem>) {
  const service: SmAppService = {
    daemonStatus: () => system.status,
    registerDaemon() {
      system.calls.push('register')
      const result = system.onRegister()
      if (result.ok) system.status = result.status!
      return result
    },
    async unregisterDaemonAsync() {
      system.calls.push('unregister')
      const result = await system.onUnregister()
      if (result.ok) system.status = DaemonStatus.NotRegistered
      return result
    },
    developerIDSigned: () => true,
  }
  const lifecycle = createHelperLifecycle()
  const clock = createFastClock()
  manager = createHelperManager({
    platform: 'darwin',
    appVersion: '2.0.0',
    address: { endpoint: helper.env.VSL_DEV_HELPER_ENDPOINT!, token: helper.env.VSL_DEV_HELPER_TOKEN },
    isDevSession: false,
    install: (link) =>
      createMacInstallation(link, {
        service,
        plistName: PLIST,
        registration: createRegistration(),
        evidence: {
          macPreUnregisterSample: async () => {},
          macReadonlySnapshot: async () => ({ status: 'present', launchd: system.launchd }),
        },
        lifecycle,
        clock,
      }),
    lifecycle,
    clock,
  })
  return { manager, clock }
}

function followRepair(current: HelperManager) {
  const steps: string[] = []
  const onProgress: RepairProgress = ({ stage, state }) => steps.push(`${stage} ${state}`)
  return { steps, result: current.repairService(onProgress) }
}

test('a new version of the app replaces the daemon that still runs, once', async () => {
  const system = createSystem(DaemonStatus.Enabled)
  helper.script.hello.build = '1.0.0'
  system.onRegister = () => {
    helper.script.hello.build = '2.0.0'
    return { ok: true, status: DaemonStatus.Enabled }
  }
  const { manager: first } = manage(system)
  await first.settleNicMetric()
  expect(first.helperBuild()).toBe('2.0.0')
  expect(system.calls).toEqual(['unregister', 'register'])
  expect(helper.script.calls.map(({ method }) => method)).toEqual(['StopOverlay', 'SettleNicMetric'])

  const { manager: nextStart } = manage(system)
  await nextStart.settleNicMetric()
  expect(system.calls).toHaveLength(2)
})

test('waits for the approval without asking the system again, and goes on once it is there', async () => {
  const system = createSystem(DaemonStatus.NotRegistered)
  system.onRegister = () => {
    system.status = DaemonStatus.RequiresApproval
    return { ok: false, status: DaemonStatus.RequiresApproval }
  }
  helper.script.fail('Hello', 'drop', Infinity)
  const { manager: current } = manage(system)
  for (let attempt = 0; attempt < 2; attempt++)
    await expect(current.satisfy({}, () => {})).resolves.toMatchObject([{ code: 'needs_system_approval' }])
  expect(system.calls).toEqual(['register'])
  await expect(current.approvalPending()).resolves.toBe(true)
  await expect(current.repairService()).resolves.toMatchObject({
    errorCode: 'REQUIRES_APPROVAL',
    message: 'macOS 尚未允许组网服务在后台运行，系统授权完成前无法修复。',
  })

  system.status = DaemonStatus.Enabled
  helper.script.recover('Hello')
  await expect(current.approvalPending()).resolves.toBe(false)
  await expect(current.repairService()).resolves.toMatchObject({ ok: true })
  await expect(current.satisfy({}, () => {})).resolves.toEqual([])
  expect(system.calls).toEqual(['register'])
})

test('a daemon that never answers is registered twice, then left alone for half a minute', async () => {
  const system = createSystem(DaemonStatus.NotRegistered)
  helper.script.fail('Hello', 'drop', Infinity)
  const { manager: current, clock } = manage(system)
  const attempt = () => expect(current.settleNicMetric()).rejects.toThrow('组网服务未运行')
  await attempt()
  await attempt()
  expect(system.calls).toEqual(['register', 'unregister', 'register'])
  await clock.pause(30_000)
  await attempt()
  expect(system.calls.length).toBeGreaterThan(3)
})

test('the start of the app registers nothing that the user would be asked about', async () => {
  const system = createSystem(DaemonStatus.NotRegistered)
  await manage(system).manager.initialize()
  expect(system.calls).toEqual([])
})

test('joins an unregister that takes the system longer than anybody waits', async () => {
  const system = createSystem(DaemonStatus.Enabled)
  let finish!: (result: NativeResult) => void
  system.onUnregister = () => new Promise((resolve) => (finish = resolve))
  const { manager: current } = manage(system)
  await expect(current.repairService()).resolves.toMatchObject({
    stage: 'stop_existing_service',
    timedOut: true,
  })
  await expect(current.diagnose({})).resolves.toMatchObject([{ code: 'helper_unavailable' }])
  finish({ ok: true })
  await expect(current.repairService()).resolves.toMatchObject({ ok: true })
  expect(system.calls).toEqual(['unregister', 'register'])
})

test.each<[string, NativeResult, number, boolean]>([
  ['was not there', { ok: false, errorDomain: DOMAIN, errorCode: 6 }, DaemonStatus.Enabled, true],
  ['is gone all the same', { ok: false, errorDomain: DOMAIN, errorCode: 1 }, DaemonStatus.NotFound, true],
  ['is still there', { ok: false, errorDomain: DOMAIN, errorCode: 1 }, DaemonStatus.Enabled, false],
  ['failed elsewhere', { ok: false, errorDomain: 'Other', errorCode: 6 }, DaemonStatus.NotFound, false],
])('after an unregister error the daemon %s', async (_case, failure, statusAfter, goesOn) => {
  const system = createSystem(DaemonStatus.Enabled)
  system.onUnregister = async () => {
    system.status = statusAfter
    return failure
  }
  const result = await manage(system).manager.repairService()
  expect(result.ok).toBe(goesOn)
  if (!goesOn) expect(result).toMatchObject({ stage: 'stop_existing_service', errorCode: failure.errorCode })
})

test.each([
  [4, 1],
  [2, 4],
])('a registration refused with code %i is tried %i times', async (errorCode, attempts) => {
  const system = createSystem(DaemonStatus.NotRegistered)
  system.onRegister = () => ({
    ok: false,
    status: DaemonStatus.NotRegistered,
    errorDomain: DOMAIN,
    errorCode,
  })
  await expect(manage(system).manager.repairService()).resolves.toMatchObject({
    stage: 'create_service',
    errorCode,
  })
  expect(system.calls).toEqual(Array.from({ length: attempts }, () => 'register'))
})

test('a repair leaves a daemon alone that is as it should be', async () => {
  const system = createSystem(DaemonStatus.Enabled)
  await createRegistration().confirm()
  const { steps, result } = followRepair(manage(system).manager)
  await expect(result).resolves.toMatchObject({ ok: true })
  expect(system.calls).toEqual([])
  expect(steps).toEqual([
    'lifecycle_lock running',
    'lifecycle_lock succeeded',
    'verify_service running',
    'verify_service succeeded',
  ])
})

test('a repair tells a daemon that can never start from one that is slow, and one of another build', async () => {
  const system = createSystem(DaemonStatus.NotRegistered)
  helper.script.fail('Hello', 'drop', Infinity)
  const { manager: current, clock } = manage(system)
  await expect(current.repairService()).resolves.toMatchObject({ errorCode: 'ETIMEDOUT', timedOut: true })

  system.launchd = STUCK
  const startedAt = clock.now()
  system.status = DaemonStatus.NotRegistered
  await expect(current.repairService()).resolves.toMatchObject({
    errorCode: 'LAUNCHD_EX_CONFIG',
    timedOut: true,
  })
  expect(clock.now() - startedAt).toBeLessThan(4000)

  system.launchd = { status: 'missing' }
  helper.script.recover('Hello')
  helper.script.hello.build = 'dev'
  const { steps, result } = followRepair(current)
  await expect(result).resolves.toMatchObject({ stage: 'handshake', errorCode: 'HELLO_MISMATCH' })
  expect(steps.slice(-4)).toEqual([
    'wait_running running',
    'wait_running succeeded',
    'handshake running',
    'handshake failed',
  ])
})

test('remembers across starts which daemon files last answered', async () => {
  const first = createRegistration()
  expect(await first.changed()).toBe(true)
  await first.registered()
  expect([await first.changed(), await createRegistration().pending()]).toEqual([true, true])
  await first.confirm()
  expect(await createRegistration().changed()).toBe(false)
  await writeFile(path.join(folder, 'Resources/vostrala-helper'), 'helper 3.0.0')
  expect(await createRegistration().changed()).toBe(true)
  await rm(path.join(folder, 'Resources/vostrala-helper'))
  await expect(createRegistration().changed()).rejects.toThrow()
})

test('an app without its native module only connects', async () => {
  const lifecycle = createHelperLifecycle()
  const current = createHelperManager({
    platform: 'darwin',
    appVersion: '2.0.0',
    address: { endpoint: '/nowhere/helper.sock' },
    isDevSession: false,
    install: (link) =>
      createMacInstallation(link, {
        service: null,
        plistName: PLIST,
        evidence: { macPreUnregisterSample: vi.fn(), macReadonlySnapshot: vi.fn() },
        lifecycle,
        clock: createFastClock(),
      }),
    lifecycle,
  })
  await expect(current.satisfy({}, () => {})).resolves.toMatchObject([{ fixable: true }])
  const { steps, result } = followRepair(current)
  await expect(result).resolves.toMatchObject({
    stage: 'verify_service',
    errorCode: 'NATIVE_MODULE_UNAVAILABLE',
  })
  expect(steps.at(-1)).toBe('verify_service failed')
  const { operationId } = await result
  expect(lifecycle.helperLifecycleHistory().slice(-2)).toMatchObject([
    { stage: 'repair_started', operation_id: operationId },
    { stage: 'repair_finished', result: 'failed', error_code: 'NATIVE_MODULE_UNAVAILABLE' },
  ])
})
