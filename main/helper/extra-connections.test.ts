import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startHelper, type DevHelper } from '../../dev/helper'
import { createFastClock } from '../../dev/helper/fast-clock'
import { createHelperLifecycle } from './lifecycle'
import { createHelperManager, type HelperManager } from './manager'

// These tests use real sockets and files, which are slow on a busy machine.
const PATIENCE = 30_000
vi.setConfig({ testTimeout: PATIENCE })

let helper: DevHelper
let manager: HelperManager

beforeEach(async () => {
  helper = await startHelper()
  manager = createHelperManager({
    platform: 'win32',
    appVersion: '1.0.0',
    address: { endpoint: helper.env.VSL_DEV_HELPER_ENDPOINT!, token: helper.env.VSL_DEV_HELPER_TOKEN },
    isDevSession: true,
    lifecycle: createHelperLifecycle(),
    clock: createFastClock(),
  })
})
afterEach(async () => {
  await manager.cleanup()
  await helper.stop()
})

const never = new AbortController().signal
const ports = Array.from({ length: 40 }, (_, index) => 27_000 + index)

test('deep diagnostics watch as many ports as the helper can', async () => {
  await expect(manager.deepDiagnostics('10.1.1.2', false, never, ports)).resolves.toMatchObject({
    status: 'complete',
    game_discovery_selection: { requested_port_count: 40, selected_port_count: 16, truncated: true },
  })
  const begin = helper.script.calls.find(({ method }) => method === 'DeepBegin')
  expect(begin).toMatchObject({ purpose: 'diagnostics', params: { game_udp_ports: ports.slice(0, 16) } })
  expect(manager.available()).toBe(false)
})

test('a cancelled run ends at once, with the reason of who cancelled it', async () => {
  const controller = new AbortController()
  helper.script.fail('DeepBegin', 'hang')
  const run = expect(manager.deepDiagnostics('', false, controller.signal)).rejects.toThrow('已取消')
  await vi.waitFor(() => expect(helper.script.calls).toHaveLength(1), PATIENCE)
  controller.abort(new Error('已取消'))
  await run
})

test('the diagnostic document comes whole, also from a helper that is busy at first', async () => {
  helper.script.fail('DiagnosticBegin', { error: '诊断采集忙，请稍后' }, 3)
  helper.script.fail('DiagnosticRead', { result: { ready: false } })
  await expect(manager.diagnosticSnapshot(never)).resolves.toMatchObject({ status: 'present' })
  helper.script.fail('DiagnosticBegin', { error: '诊断采集忙，请稍后' }, 4)
  await expect(manager.diagnosticSnapshot(never)).rejects.toThrow('诊断采集忙')
})

test.each([
  ['too large a document', { ready: true, size: 5 * 1024 * 1024, data: '' }, 'helper 诊断信息过大'],
  ['too large a piece', { ready: true, size: 30_000, data: btoa('x'.repeat(20_000)) }, 'helper 诊断分块无效'],
  ['an empty piece', { ready: true, size: 10, data: '' }, 'helper 诊断分块无效'],
])('refuses %s', async (_case, result, message) => {
  helper.script.fail('DiagnosticRead', { result })
  await expect(manager.diagnosticSnapshot(never)).rejects.toThrow(message)
})

test('administrator commands go out by name only', async () => {
  await expect(manager.repairCommand('StopOverlay', {})).rejects.toThrow('无效的命令接口')
  expect(manager.available()).toBe(false)
  await expect(manager.repairCommand('RepairCommandPrepare', {})).resolves.toHaveProperty('token')
  await expect(manager.gameCrash('GameCrashWatch', { targets: [{ pid: 7 }] })).resolves.toMatchObject({
    targets: [{ pid: 7 }],
  })
  expect(helper.script.calls.at(-1)).toMatchObject({ method: 'GameCrashWatch', purpose: 'game_evidence' })
})
