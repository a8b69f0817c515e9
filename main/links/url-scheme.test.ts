import { expect, test, vi } from 'vitest'
import { registerUrlSchemeClient } from './url-scheme'

test.each([
  ['installed', () => '', false, [['vostrala']]],
  ['run from the repository', () => '', true, [['vostrala', '/bin/shell', ['/repository']]]],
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
  const app = { getAppPath: () => '/repository', getApplicationNameForProtocol, setAsDefaultProtocolClient }
  registerUrlSchemeClient(app, { isDefaultApp, execPath: '/bin/shell' })
  expect(setAsDefaultProtocolClient.mock.calls).toEqual(calls)
})
