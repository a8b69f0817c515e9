/*
 * Checks the process snapshot in steps: parsing lines of `ps`, comparing two reads, taking a whole
 * snapshot, and decoding what a PowerShell script prints. The lists and script results are
 * simulated; one test asks the real machine, except on Windows.
 */
import { expect, test } from 'vitest'
import { runProcess } from '../../../system/process-runner'
import { runEncodedPowerShell } from '../encoded-powershell'
import { compareProcesses, parseProcessList, systemProcessSnapshot } from './processes'

const never = new AbortController().signal

// The expected numbers show the units: one day and 2 seconds are 86,402 seconds, 61 minutes and
// 2.5 seconds are 3662.5, and 100 KiB are 102,400 bytes.
test.each([
  ['Linux', '1-00:00:02 0 kworker/0:1', 86_402, 0, 'kworker/0:1'],
  ['macOS', '61:02.50 100 /Applications/My Game.app/My Game', 3662.5, 102_400, 'My Game'],
  ['macOS after a start in a terminal', '0:01.00 100 ./clash', 1, 102_400, 'clash'],
])('a process as %s lists it', (_system, rest, cpu, memory, name) => {
  // The second line doesn't match at all and the third has process id 0, so a single row must
  // remain. The two spaces before the day must shrink to one.
  const list = `  7 Sat Dec  6 20:41:51 2026 ${rest}\n? nonsense\n0 a b c d e 0:00 1 idle\n`
  expect([...parseProcessList(list).values()]).toEqual([
    { pid: 7, started: 'Sat Dec 6 20:41:51 2026', cpu, memory, name },
  ])
})

test('only what ran the whole time between the reads is compared; the busiest and the largest are kept', () => {
  const list = (rows: [pid: number, started: string, cpu: number, size: number, name: string][]) =>
    parseProcessList(
      rows.map(([pid, at, cpu, size, name]) => `${pid} ${at} 0:${cpu} ${size} ${name}`).join('\n'),
    )
  const at = 'Sat Dec 6 20:41:51 2026'
  const idle = Array.from({ length: 10 }, (_, index) => [index + 10, at, 1, 50 - index, 'idle'] as const)
  const before = list([
    [1, at, 1, 1, 'game'],
    [2, at, 5, 1, 'back'],
    [3, at, 1, 1, 'again'],
    ...idle.map((row) => [...row] as never),
  ])
  // Process 2 has less CPU time than before, 3 has another start time, and 4 and 5 are new. These
  // four are excluded, which leaves the game and the ten idle ones.
  const after = list([
    [1, at, 2, 1, 'game'],
    [2, at, 4, 1, 'back'],
    [3, 'Sat Dec 6 20:59:59 2026', 1, 1, 'again'],
    [4, at, 1, 1, 'UU'],
    [5, at, 1, 1, 'UU'],
    ...idle.map((row) => [...row] as never),
  ])
  const result = compareProcesses(before, after, 500)
  expect(result).toMatchObject({ eligible_count: 11, before_count: 13, after_count: 15, excluded_count: 4 })
  // One CPU second within 500 ms is 200 percent of one core.
  expect(result.processes[0]).toMatchObject({ pid: 1, cpu_percent_one_core: 200, selected_by: ['cpu'] })
  // The idle processes tie at 0 percent, so the lower ids 10 to 16 fill the CPU list after process
  // 1. The memory list is 10 to 17, of which just 17 is new.
  expect(result.processes.map(({ pid }) => pid)).toEqual([1, 10, 11, 12, 13, 14, 15, 16, 17])
  // Both are counted although they were excluded from the comparison, because the count uses the
  // whole second read.
  expect(result.network_interfering_processes).toEqual([{ name: 'UU', count: 2 }])
})

test.runIf(process.platform !== 'win32')('this machine has busy processes', async () => {
  const machine = { platform: process.platform, run: runProcess }
  expect(await systemProcessSnapshot(never, machine)).toMatchObject({ status: 'present' })
  const missing = {
    ...machine,
    run: async () => ({ error: { message: '', code: 'ENOENT' }, stdout: '', stderr: '' }),
  }
  expect(await systemProcessSnapshot(never, missing)).toMatchObject({ status: 'unavailable' })
})

// A byte order mark is accepted, valid JSON that isn't an object is a decoding failure, and an
// error of the run takes precedence over unreadable output.
test.each([
  ['\uFEFF{"status":"present"}\r\n', null, { status: 'present' }],
  ['[1]', null, { status: 'decode_failed' }],
  ['', null, { status: 'decode_failed' }],
  ['{', { code: 'ETIMEDOUT' }, { status: 'unavailable', error_code: 'ETIMEDOUT' }],
])('a script that prints %j', async (stdout, error, expected) => {
  const run = async () => ({ error: error && { message: 'failed', ...error }, stdout, stderr: '' })
  expect(await runEncodedPowerShell('', never, 1, { platform: 'win32', run })).toMatchObject(expected)
})
