import { expect, test } from 'vitest'
import { gameProcessTargets, listProcesses } from './process-list'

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
