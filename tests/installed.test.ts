import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { extractAll } from '@electron/asar'
import { brand } from '@vostrala/site/brand'
import { expect, onTestFinished, test } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { daemonIdentity, daemonPlist } from '../main/helper/evidence/launchd'
import { APP_ID } from '../main/runtime/app-id'
import { pack } from '../scripts/package/pack'
import { startClient } from './client'

declare const vostrala: MainWindowBridge

/** Writes the files of a desktop shell for macOS that packing changes. They have almost no content. */
async function hollowShell(folder: string) {
  const contents = path.join(folder, 'Electron.app/Contents')
  const fuses = Buffer.concat([
    Buffer.from('dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\u0001\u0008'),
    Buffer.alloc(8, '0'),
  ])
  const files = {
    'Info.plist': '<plist><dict><key>CFBundleExecutable</key><string>Electron</string></dict></plist>',
    'MacOS/Electron': '',
    'Frameworks/Electron Helper.app/Contents/MacOS/Electron Helper': '',
    'Frameworks/Electron Framework.framework/Electron Framework': fuses,
  }
  for (const [name, content] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(contents, name)), { recursive: true })
    await writeFile(path.join(contents, name), content)
  }
  return folder
}

test('a packed client needs nothing but its own files', async () => {
  const folder = await realpath(await mkdtemp(path.join(os.tmpdir(), 'vostrala-packed-')))
  onTestFinished(() => rm(folder, { recursive: true }))
  const place = (...names: string[]) => path.join(folder, ...names)
  await mkdir(place('components'))
  const shell = await hollowShell(place('shell'))
  await pack(['mac'], { output: place('packages'), components: place('components') }, shell)

  const resources = place('packages/mac', `${brand.name}.app`, 'Contents/Resources')
  expect(existsSync(daemonPlist(resources, daemonIdentity(APP_ID)))).toBe(true)
  const licences = await readFile(path.join(resources, 'LICENSES.packages.txt'), 'utf8')
  // The licences of a font and of the avatars' artwork.
  for (const words of ['SIL OPEN FONT LICENSE', 'Fluent Emoji'])
    expect(licences.includes(words), words).toBe(true)
  const application = place('application')
  extractAll(path.join(resources, 'app.asar'), application)

  const client = await startClient({ application, installedResources: resources, platform: 'darwin' })
  onTestFinished(client.stop)
  await client.signIn()
  expect(await client.desktop.tray()).not.toBeNull()
  const found = await client.evaluate(({ app }) => {
    const { createRequire } = process.getBuiltinModule('node:module')
    const { resolve } = createRequire(`${app.getAppPath()}/out/main/main.js`)
    return ['iconv-lite', 'safer-buffer', 'vue'].map((name) => {
      try {
        return resolve(name)
      } catch {
        return null
      }
    })
  })
  const packed = path.join(application, 'node_modules')
  expect(found).toEqual([expect.stringContaining(packed), expect.stringContaining(packed), null])
}, 180_000)

test.each([
  ['development', 'production'],
  ['preview', 'preview'],
])(
  "an installed client that runs as %s shows its own pages and leaves a developer's helper alone",
  async (runtime, kind) => {
    const client = await startClient({
      installedResources: path.resolve('resources'),
      platform: 'darwin',
      withHelper: true,
      env: {
        VSL_CLIENT_RUNTIME: runtime,
        VSL_BUILD_MODE: 'development',
        VSL_RENDERER_URL: 'http://127.0.0.1:9/',
        VOSTRALA_OVERLAY_MOCK: '1',
        NODE_TLS_REJECT_UNAUTHORIZED: '0',
      },
      args: ['--remote-debugging-port=9', '--ignore-certificate-errors'],
    })
    onTestFinished(client.stop)
    const page = await client.signIn()
    expect(client.output()).toContain(`runtime=${kind} renderer=file:`)
    const { overlayInfo, overlayBackends } = await page.evaluate(() => vostrala.app.info())
    expect(overlayInfo).toMatchObject({ helperConnected: false, coreInstalled: false })
    expect(overlayBackends).toHaveLength(1)
    const doors = await client.evaluate(({ app: { commandLine } }) => [
      process.env.NODE_TLS_REJECT_UNAUTHORIZED,
      commandLine.getSwitchValue('remote-debugging-port'),
      commandLine.hasSwitch('ignore-certificate-errors'),
    ])
    expect(doors).toEqual([null, '', false])
  },
)
