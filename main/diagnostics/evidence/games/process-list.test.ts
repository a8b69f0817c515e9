/*
 * Checks how catalog entries become a map of program names and how the system's process listing
 * becomes rows. The listing tests pass a fake `run` with fixed output, so they start no process.
 */
import iconv from 'iconv-lite'
import { expect, test } from 'vitest'
import type { ProcessRunner } from '../../../system/process-runner'
import { gameProcessTargets, listProcesses } from './process-list'

/**
 * The empty name, the number 5 and the null list must be skipped. On macOS both games claim
 * `Blocks`, and the later one wins.
 */
const games = [
  { code: '方块纪元', process_win: ['Blocks.exe', ''], process_mac: ['Blocks'] },
  { code: '群岛争霸', process_win: null, process_mac: ['Blocks', 5] },
] as never

test.each([
  ['win32', [['blocks.exe', '方块纪元']]],
  ['darwin', [['Blocks', '群岛争霸']]],
  ['linux', []],
] as const)('the programs of the catalog on %s', (platform, expected) =>
  expect([...gameProcessTargets(games, platform)]).toEqual(expected),
)

// `N/A` as a pid drops the row, but as memory it gives null. `1.204 Ko` becomes 1204 because only
// the digits are kept.
test.each([
  [
    'win32',
    [
      '"System Idle Process","0","Services","0","8 K"',
      '"Blocks.exe","17320","Console","1","1,204,588 K"',
      '"isles.exe","44","Console","1","1.204 Ko"',
      '"odd.exe","N/A","Console","1","12 K"',
      '"new.exe","45","Console","1","N/A"',
      '',
    ].join('\r\n'),
    [
      { pid: 0, name: 'System Idle Process', memKb: 8 },
      { pid: 17_320, name: 'Blocks.exe', memKb: 1_204_588 },
      { pid: 44, name: 'isles.exe', memKb: 1204 },
      { pid: 45, name: 'new.exe', memKb: null },
    ],
  ],
  [
    'darwin',
    '    1  11344 /sbin/launchd\n 5123 804200 /Applications/Block Epoch.app/Contents/MacOS/Block Epoch\n',
    [
      { pid: 1, name: 'launchd', memKb: 11_344 },
      { pid: 5123, name: 'Block Epoch', memKb: 804_200 },
    ],
  ],
] as const)('the processes of %s', async (platform, stdout, expected) => {
  const run = async () => ({ error: null, stdout, stderr: '' })
  expect(await listProcesses({ platform, env: {}, run })).toEqual(expected)
})

test.each(['cp936', 'utf8'])(
  'a program with a Chinese name is found on a machine with %s',
  async (codePage) => {
    const run: ProcessRunner = async (_file, _args, { encoding }) => {
      // `listProcesses` asks for latin1, which keeps one character per byte, so the original bytes
      // can still be decoded by code page.
      const stdout = iconv.encode('"三国.exe","44","Console","1","12 K"', codePage).toString(encoding)
      return { error: null, stdout, stderr: '' }
    }
    const rows = await listProcesses({ platform: 'win32', env: {}, run })
    expect(rows).toEqual([{ pid: 44, name: '三国.exe', memKb: 12 }])
  },
)
