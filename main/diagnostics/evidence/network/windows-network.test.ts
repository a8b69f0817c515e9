import { expect, test } from 'vitest'
import type { ProcessRunner } from '../../../system/process-runner'
import { scriptInput } from '../script-input.fixture'
import { windowsNetworkSnapshot, windowsNetworkSnapshotScript } from './windows-network'

test('the routes that matter are asked for, and at most four more', () => {
  const given = ['fe80::1', '', '8.8.8.8', '10.0.0.1', '10.0.0.2', '10.0.0.3', '10.0.0.4']
  expect(scriptInput(windowsNetworkSnapshotScript(given, false))).toEqual({
    targets: [
      '255.255.255.255',
      '239.255.77.77',
      '224.0.2.60',
      '8.8.8.8',
      '10.0.0.1',
      '10.0.0.2',
      '10.0.0.3',
    ],
    related_software: false,
  })
})

test('a run that its budget cut short keeps what it had found', async () => {
  const sections = { adapters: 'present', routes: 'present', selected_routes: 'not_collected' }
  const lines = [
    { diagnostic_record: 'phase', phase: 'adapters', elapsed_ms: 3 },
    { diagnostic_record: 'phase', phase: 'routes', elapsed_ms: 900 },
    { diagnostic_record: 'snapshot', value: { status: 'present', sections } },
    { diagnostic_record: 'phase', phase: 'selected_routes', elapsed_ms: 1400 },
  ]
  const budgets: number[] = []
  const run: ProcessRunner = async (_file, _args, { timeout }) => {
    budgets.push(timeout)
    const stdout = lines.map((line) => `${JSON.stringify(line)}\r\n`).join('')
    return { error: { message: '', killed: true }, stdout, stderr: '' }
  }
  const machine = { platform: 'win32', env: {}, run } as const
  const never = new AbortController().signal
  const snapshot = await windowsNetworkSnapshot(never, [], false, machine)
  expect(snapshot).toMatchObject({ status: 'partial', sections, collection: { phase: 'selected_routes' } })
  await windowsNetworkSnapshot(never, [], true, machine)
  expect(budgets).toEqual([5000, 8000])
})
