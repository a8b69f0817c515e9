/*
 * Checks what `runDiagnosticPowerShell` makes of whole, cut-off and odd output, without starting a
 * process. `collect` turns a list of lines into the stdout of a fake runner, and the cases differ
 * only in those lines and in the error that comes with them. The last tests look at the script
 * text itself: how input is embedded, and whether the command stays short enough.
 */
import { expect, test } from 'vitest'
import { powerShellArguments, powerShellProgram } from '../../helper/windows/powershell'
import type { ProcessRunner, RunError } from '../../system/process-runner'
import { diagnosticScriptPreamble, runDiagnosticPowerShell } from './diagnostic-powershell'
import { windowsProcessScript } from './host/processes'
import { gameNetworkScript } from './lan/game-sockets'
import { windowsAdapterScript } from './network/adapters'
import { windowsNetworkSnapshotScript } from './network/windows-network'

const phase = (name: string, elapsed_ms: number) => ({ diagnostic_record: 'phase', phase: name, elapsed_ms })
const snapshot = (value: object) => ({ diagnostic_record: 'snapshot', value })

/**
 * Objects become JSON lines and strings go in as they are, so a case can contain blank or broken
 * lines.
 */
function collect(lines: (object | string)[], error: RunError | null = null) {
  const stdout = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line))).join('\r\n')
  // The byte order mark must be stripped before parsing. Otherwise the first line would count as
  // unrecognised and a whole run as partial.
  const run: ProcessRunner = async () => ({ error, stdout: `\uFEFF${stdout}\r\n`, stderr: '' })
  const phases = ['adapters', 'routes', 'complete']
  return runDiagnosticPowerShell('', new AbortController().signal, 5000, phases, run)
}

const begun = [
  phase('adapters', 10),
  snapshot({ status: 'present', adapters: 1 }),
  phase('routes', 50),
  snapshot({ status: 'present', adapters: 1, routes: 2 }),
]
const killed = { message: '', killed: true }

test('gives the last snapshot of a whole run, and how long each stage took', async () => {
  // A stage lasts until the next phase is announced: 50 - 10 = 40 ms and 90 - 50 = 40 ms. The 10
  // ms of startup aren't listed.
  await expect(collect([...begun, phase('complete', 90)])).resolves.toEqual({
    status: 'present',
    adapters: 1,
    routes: 2,
    collection: {
      status: 'complete',
      phase: 'complete',
      budget_ms: 5000,
      elapsed_ms: expect.any(Number),
      completed_phases: [
        { phase: 'adapters', elapsed_ms: 40 },
        { phase: 'routes', elapsed_ms: 40 },
      ],
    },
  })
})

// In the backwards case, 49 is less than the 50 already reached, so `complete` is refused and the
// phase stays `routes`. In the late case, 4 lines and 44 blank ones use up the 48 that are read,
// so `complete` is the 49th.
test.each<[string, (object | string)[], RunError | null, object]>([
  [
    'its time is up',
    begun.slice(0, 3),
    killed,
    {
      status: 'partial',
      adapters: 1,
      collection: { phase: 'routes', reason: 'query_failed_or_timed_out', terminated: true },
    },
  ],
  [
    'it prints too much',
    [...begun, '{"diagnostic_rec'],
    { message: '', code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' },
    { status: 'partial', routes: 2, collection: { terminated: true } },
  ],
  [
    'time runs backwards',
    [...begun, phase('complete', 49)],
    null,
    { status: 'partial', collection: { phase: 'routes', reason: 'incomplete_output' } },
  ],
  [
    'the end comes after the lines that are read',
    [...begun, ...Array(44).fill(''), phase('complete', 90)],
    null,
    { status: 'partial' },
  ],
  [
    'it never starts',
    [],
    { message: '', code: 'ENOENT' },
    {
      status: 'unavailable',
      error_code: 'ENOENT',
      reason: 'query_failed_or_timed_out',
      collection: { phase: 'startup' },
    },
  ],
  ['it says nothing of use', ['hello'], null, { status: 'decode_failed' }],
])('keeps what there is when %s', async (_case, lines, error, expected) => {
  await expect(collect(lines, error)).resolves.toMatchObject(expected)
})

test('a value can not become part of the script', () => {
  // PowerShell ends a single-quoted string at a curly quote as well as at a straight one, so the
  // value has both.
  const preamble = diagnosticScriptPreamble({ name: `'; Remove-Item C:\\ #’` })
  expect(preamble).not.toContain('Remove-Item')
})

const longName = `${'x'.repeat(80)}.exe`
const addresses = [0, 1, 2, 3].map((last) => `100.100.100.10${last}`)
test.each([
  ['the network', windowsNetworkSnapshotScript(addresses, true)],
  ['games', gameNetworkScript([1, 2, 3, 4].map((digit) => ({ pid: 999_999_990 + digit, name: longName })))],
  ['processes', windowsProcessScript],
  ['adapters', windowsAdapterScript],
])('the script about %s fits on a command line of Windows', (_subject, script) => {
  const line = [powerShellProgram({}), ...powerShellArguments(script)].join(' ')
  // Windows allows 32,767 characters including the closing null, so the line itself must be
  // shorter.
  expect(line.length).toBeLessThan(32_767)
})
