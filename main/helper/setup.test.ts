import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startHelper } from '../../dev/helper'
import { createHelperService, type ClientMachine } from './setup'

const machine: Omit<ClientMachine, 'kind' | 'env'> = {
  platform: 'linux',
  arch: 'x64',
  version: '1.0.0',
  appId: 'com.vostrala.client',
  clientResources: '/shell/resources',
  userData: '/data',
  apiOrigin: 'https://api.vostrala.com',
  fetch,
}

test("an installed client never uses a developer's helper", async () => {
  const helper = await startHelper()
  const { env } = helper
  const developed = createHelperService({ ...machine, kind: 'preview', env })
  await developed.helperManager.initialize()
  expect(developed.helperManager.available()).toBe(true)
  expect(developed.logPaths.helper).toBe(env.VSL_DEV_HELPER_LOG_PATH)
  const core = path.join(developed.resourceDir(), 'vostrala-netcore')
  expect(existsSync(`${core}.exe`)).toBe(true)
  if (process.platform !== 'win32')
    expect(execFileSync(core, ['--version']).toString()).toBe('vostrala-netcore 2.4.0\n')

  const { helperManager, resourceDir } = createHelperService({ ...machine, kind: 'production', env })
  await helperManager.initialize()
  expect(helperManager.available()).toBe(false)
  expect(resourceDir()).toBe('/shell/resources')
  await developed.helperManager.cleanup()
  await helper.stop()
})

test.each([
  [{ ok: false, stage: 'install_path', errorCode: 61003 } as const, true],
  [{ ok: false, stage: 'install_path', errorCode: 61006 } as const, false],
  [{ ok: false, stage: 'elevation', exitCode: 61001, cancelled: true } as const, false],
])('offers a new installation where only that helps: %o', (result, isOffered) => {
  const { reinstallUrl } = createHelperService({ ...machine, kind: 'production', env: {} })
  expect(reinstallUrl(result) !== null).toBe(isOffered)
})
