import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { registerUrlSchemeClient } from './url-scheme'

const argv = ['shell', 'out/main.js']

test.each([
  ['installed', () => '', false, [['vostrala']]],
  ['run from the repository', () => '', true, [['vostrala', '/bin/shell', [path.resolve('out/main.js')]]]],
  ['known to the system already', () => '沃斯拉', false, []],
  [
    'on a system that cannot say',
    () => {
      throw new Error('unsupported')
    },
    false,
    [],
  ],
])('%s', (_case, getApplicationNameForProtocol, isDefaultApp, calls) => {
  const setAsDefaultProtocolClient = vi.fn(() => true)
  const app = { getApplicationNameForProtocol, setAsDefaultProtocolClient }
  registerUrlSchemeClient(app, { isDefaultApp, execPath: '/bin/shell', argv })
  expect(setAsDefaultProtocolClient.mock.calls).toEqual(calls)
})
