import { expect, test } from 'vitest'
import type { ProcessRunner, RunResult } from '../../system/process-runner'
import { createCommandTraces } from './command-trace'
import { windowsServiceState } from './windows-service'

const printed = (stdout: string): RunResult => ({ error: null, stdout, stderr: '' })
const failed = (code: number | string): RunResult => ({
  error: { message: '', code },
  stdout: '',
  stderr: '',
})

const queryex = `
SERVICE_NAME: VostralaHelper
        TYPE               : 10  WIN32_OWN_PROCESS
        STATE              : 4  RUNNING
        WIN32_EXIT_CODE    : 0  (0x0)
        SERVICE_EXIT_CODE  : 0  (0x0)
        PID                : 4242
`
const qc = `
        TYPE               : 10  WIN32_OWN_PROCESS
        START_TYPE         : 2   AUTO_START  (DELAYED)
`

function query(helper: RunResult) {
  const run: ProcessRunner = async (file, [verb, service]) => {
    if (file.endsWith('vostrala-helper.exe')) return helper
    if (service !== 'VostralaHelper') return failed(1060)
    return printed(verb === 'qc' ? qc : queryex)
  }
  return windowsServiceState(new AbortController().signal, {
    platform: 'win32',
    env: {},
    resourceDir: () => 'resources',
    run,
    traces: createCommandTraces('linux', {}),
  })
}

test("takes the helper's own answer as it is", async () => {
  await expect(query(printed('\uFEFF{"status":"partial","any":1}\r\n'))).resolves.toEqual({
    status: 'partial',
    any: 1,
  })
})

test.each([
  ['is not there', failed('ENOENT'), { status: 'unavailable', error_code: 'ENOENT' }],
  ['talks nonsense', printed('usage: ...'), { status: 'decode_failed' }],
  ['can not tell', printed('{"status":"unavailable"}'), { status: 'unavailable' }],
])('asks the system when the helper %s', async (_case, helper, primary) => {
  await expect(query(helper)).resolves.toMatchObject({
    status: 'present',
    source: 'windows_sc_fallback',
    primary_query: primary,
    services: [
      {
        name: 'VostralaHelper',
        state: 'Running',
        pid: 4242,
        exit_code: 0,
        config_query: { start_mode: 2, service_type: 16 },
      },
      { name: 'VostralaWandertuftHelper', status: 'missing', error_code: 1060 },
    ],
  })
})
