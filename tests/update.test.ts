import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startClient, type Client } from './client'

const FEED = '/public/client/feed/public'

let client: Client
/** The folder with the files that an installation has beside the client's code. */
let installation: string
const installed = (...names: string[]) => path.join(installation, ...names)

beforeEach(async () => {
  installation = await mkdtemp(path.join(os.tmpdir(), 'vostrala-installed-'))
  await cp(path.join(import.meta.dirname, '../resources'), installation, { recursive: true })
  await writeFile(installed('app-update.yml'), 'updaterCacheDirName: updates\n')
  // The installer can't run here, so the updater tries this tool, which is for installers that need more rights.
  await writeFile(installed('elevate.exe'), '#!/bin/sh\necho "$@" > "$0.called"\n', { mode: 0o755 })
  client = await startClient({
    platform: 'win32',
    installedResources: installation,
    env: { LOCALAPPDATA: installation },
  })
})
afterEach(async () => {
  await client.stop()
  await rm(installation, { recursive: true })
})

const published = (file: string) => client.platform.controls.releases.file(file)

/** Publishes a release, starts the client again and accepts the offered download. */
async function download() {
  client.platform.controls.releases.publish({ version: '1.1.0' })
  await client.restart()
  const page = await client.page()
  await page.getByRole('button', { name: '下载并安装' }).click()
  return page
}

// The stand-in for the updater's tool is a shell script, which Windows can't run.
test.skipIf(process.platform === 'win32')(
  'an update comes in the parts that changed, and is installed when the client has left',
  async () => {
    await mkdir(installed('updates'))
    await writeFile(installed('updates/installer.exe'), published('vostrala-1.0.0.exe'))
    // A download that was never installed has left this block map. It describes another file of the same size.
    await writeFile(installed('updates/current.blockmap'), published('vostrala-1.1.0.exe.blockmap'))

    const install = (await download()).getByRole('button', { name: '重启并安装' })
    await install.waitFor()
    const installer = installed('updates/pending/vostrala-1.1.0.exe')
    expect((await readFile(installer)).equals(published('vostrala-1.1.0.exe'))).toBe(true)
    const parts = client.platform.controls.requests.filter(
      ({ path }) => path === `${FEED}/vostrala-1.1.0.exe`,
    )
    expect(parts.map(({ status }) => status)).toEqual([206, 206, 206, 206])

    await install.click({ noWaitAfter: true })
    await vi.waitFor(async () => {
      const called = await readFile(installed('elevate.exe.called'), 'utf8')
      expect(called).toBe(`${installer} --updated /S --force-run\n`)
    }, 15_000)
    // The installer starts the client again, so the client must not do so itself.
    expect(await client.comesBack()).toBe(false)
  },
)

test('when the installer cannot start the user is told, and the client comes back', async () => {
  await rm(installed('elevate.exe'))
  await client.signIn()
  await (await download()).getByRole('button', { name: '重启并安装' }).click({ noWaitAfter: true })
  await client.ended()
  expect(client.output()).toContain('更新安装失败')
  expect(await client.comesBack()).toBe(true)
  await (await client.page()).locator('nav[aria-label="主导航"]').waitFor()
})

test.each([
  ['is installed at a quit', () => {}, true],
  ['waits when the client starts again', () => client.startAgain(), false],
  ['waits when the system goes down', () => client.desktop.shutDown(), false],
])('an update that was left for later %s', async (_case, meanwhile, isInstalled) => {
  await (await download()).getByRole('button', { name: '重启并安装' }).waitFor()
  // The installer can't run here, and the process ends before the updater tries its tool. Only the attempt is logged.
  await client.evaluate(({ app }) => {
    const { ChildProcess } = process.getBuiltinModule('node:child_process')
    app.once('will-quit', () =>
      Object.assign(ChildProcess.prototype, {
        spawn: ({ file }: { file: string }) => console.log('runs', file),
      }),
    )
  })
  await client.quitSlowly(meanwhile)
  expect(/^runs .*vostrala-1\.1\.0\.exe$/m.test(client.output())).toBe(isInstalled)
})

test('when the feed fails the user reads why, and gets the installer in the browser', async () => {
  client.platform.controls.next.fail(`GET ${FEED}/vostrala-1.1.0.exe`, { status: 503 })
  const page = await download()
  await page.getByRole('alert').getByText('自动更新失败').waitFor()
  await vi.waitFor(async () => {
    expect(await client.desktop.opened()).toEqual([expect.stringMatching(/\/dl\/vostrala-1\.1\.0\.exe$/)])
  }, 15_000)

  await page.getByRole('button', { name: '下载并安装' }).click()
  await page.getByRole('button', { name: '重启并安装' }).waitFor()
})
