/*
 * Runs `collectEnvironment` against simulated machines, so no real command is started. Each case
 * pairs a table of command outputs with a proxy resolver and the part of the result that must
 * match. A command missing from the table fails with code 1060, which shows that one refused query
 * leaves the other sections intact.
 */
import { expect, test } from 'vitest'
import type { ProcessRunner } from '../../../system/process-runner'
import { collectEnvironment } from './environment'

const never = new AbortController().signal
const scTable = '\r\nSERVICE_NAME: VostralaHelper \r\n        STATE              : 4  RUNNING \r\n'

function machine(platform: NodeJS.Platform, answers: Record<string, string>) {
  const run: ProcessRunner = async (file, args, { encoding }) => {
    // The key is the full command line, so a changed path, argument or order counts as refused.
    // Each character of the answer stands for one byte, which lets a case supply text in a foreign
    // code page.
    const bytes = answers[`${file} ${args.join(' ')}`]
    return bytes === undefined
      ? { error: { message: '', code: 1060 }, stdout: '', stderr: 'refused' }
      : { error: null, stdout: Buffer.from(bytes, 'latin1').toString(encoding), stderr: '' }
  }
  return { platform, env: { SystemRoot: 'D:\\Windows' }, run }
}

test.each([
  [
    'Windows',
    machine('win32', {
      // The last word is in the code page of a Chinese Windows.
      'D:\\Windows\\System32\\route.exe print -4': 'IPv4 \xc2\xb7\xd3\xc9\xb1\xed',
      'D:\\Windows\\System32\\sc.exe queryex VostralaHelper': scTable,
    }),
    async () => 'PROXY proxy.corp.example:8080; SOCKS5 10.0.0.1:1; odd host;DIRECT',
    {
      windows_network: { status: 'unavailable', error_code: 1060 },
      helper_service: { status: 'present', text: scTable, error: '', exit_code: 0 },
      routes: { status: 'present', text: 'IPv4 路由表' },
      proxy_modes: ['PROXY', 'SOCKS5', 'DIRECT'],
    },
  ],
  [
    'Windows that refuses everything',
    machine('win32', {}),
    () => {
      // Thrown synchronously, not as a rejected promise. `proxyModes` calls the resolver inside an
      // async function, so this too becomes `UNAVAILABLE`.
      throw new Error('session gone')
    },
    {
      helper_service: { status: 'query_failed', error: 'refused', exit_code: 1060 },
      routes: { status: 'unavailable' },
      proxy_modes: ['UNAVAILABLE'],
    },
  ],
  [
    'a Mac',
    machine('darwin', { '/usr/sbin/netstat -rn': 'Routing tables' }),
    async () => 'DIRECT',
    {
      windows_network: { status: 'unsupported' },
      helper_service: undefined,
      routes: { status: 'present', text: 'Routing tables' },
      proxy_modes: ['DIRECT'],
    },
  ],
])('the network around the client on %s', async (_case, system, resolveProxy, expected) => {
  const environment = await collectEnvironment(never, 'https://api', resolveProxy, {}, system)
  // On a Mac the result has no `helper_service` key; the default supplies the undefined that the
  // case expects. On Windows the spread replaces it.
  expect({ helper_service: undefined, ...environment }).toMatchObject(expected)
  expect(JSON.stringify(environment)).not.toContain('corp.example')
})

test('of a route table that is too long the beginning stays', async () => {
  // With this code, `routeTable` keeps the output that arrived before the buffer was full; other
  // errors discard it.
  const error = { message: '', code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' }
  const run: ProcessRunner = async () => ({ error, stdout: 'default 10.0.0.1', stderr: '' })
  const mac = { platform: 'darwin', env: {}, run } as const
  const { routes } = await collectEnvironment(never, 'https://api', async () => 'DIRECT', {}, mac)
  expect(routes).toEqual({ status: 'present', text: 'default 10.0.0.1', truncated: true })
})
