import { expect, test } from 'vitest'
import { powerShellArguments } from '../../helper/windows/powershell'
import type { ProcessRunner } from '../../system/process-runner'
import { gameNetworkScript } from './games/game-sockets'
import { windowsNetworkSnapshot, windowsNetworkSnapshotScript } from './windows-network'

/** What the script finds as its input. */
function inputOf(script: string): unknown {
  const encoded = /FromBase64String\('([^']+)'\)/.exec(script)![1]!
  return JSON.parse(Buffer.from(encoded, 'base64').toString())
}

test('the routes that matter are asked for, and at most four more', () => {
  const given = ['fe80::1', '', '8.8.8.8', '10.0.0.1', '10.0.0.2', '10.0.0.3', '10.0.0.4']
  expect(inputOf(windowsNetworkSnapshotScript(given, false))).toEqual({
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

test('only programs that can be games reach the script, four of them', () => {
  const names = ['game', "a'; calc.exe", 'One.exe', 'two two.EXE', 'three-3.exe', '4.exe', '5.exe']
  const games = names.map((name, index) => ({ pid: index + 1, name }))
  const pids = [...games, { pid: -1, name: 'x.exe' }]
  expect(inputOf(gameNetworkScript(pids))).toEqual({ games: games.slice(2, 6) })
})

test('both scripts fit on a command line of Windows', () => {
  const ip = '100.100.100.1'
  const games = Array.from({ length: 4 }, (_, index) => ({
    pid: 2 ** 32 + index,
    name: `${'x'.repeat(80)}.exe`,
  }))
  const scripts = [
    windowsNetworkSnapshotScript(
      [0, 1, 2, 3].map((n) => ip + n),
      true,
    ),
    gameNetworkScript(games),
  ]
  for (const script of scripts) expect(powerShellArguments(script).at(-1)!.length).toBeLessThan(32_767)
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
