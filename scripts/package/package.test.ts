import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { daemonIdentity } from '../../main/helper/evidence/launchd'
import { installerDownloadUrl } from '../../main/helper/windows/downloads'
import { mainEdition, secondEdition } from '../../main/helper/windows/editions'
import { APP_ID } from '../../main/runtime/app-id'
import { root } from '../root'
import { describeMissing, foreignFiles } from './components'
import { packageConfiguration } from './configuration'

test('what the folder of foreign files lacks is named in one sentence, for the systems that are asked for', async () => {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'vostrala-components-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  for (const name of foreignFiles.windows.slice(2)) await writeFile(path.join(folder, name), '')
  const sentence = `Put these files into ${folder} first: vostrala-helper.exe, vostrala-netcore.exe`
  expect(describeMissing(folder, ['windows'])).toBe(sentence)
  expect(describeMissing(folder, ['windows', 'mac'])).toContain('smappservice.node')
  for (const name of foreignFiles.windows) await writeFile(path.join(folder, name), '')
  expect(describeMissing(folder, ['windows'])).toBeNull()
})

const settings = { output: '/packages', components: '/components' }
const readSetup = () => readFile(path.join(root, 'build/installer.nsh'), 'utf8')

test.each([
  ['darwin', true],
  // The tool for signing exists only on macOS.
  ['linux', false],
] as const)(
  'on %s a packed Mac client gets a new signature for its changed shell: %s',
  (packer, isSigned) => {
    const { electronFuses } = packageConfiguration(settings, packer)
    expect(electronFuses!.resetAdHocDarwinSignature).toBe(isSigned)
  },
)

test('the uninstaller takes along the menu entry that the first notification brings', async () => {
  const [, uninstaller] = (await readSetup()).split('!macro customUnInstall')
  expect(uninstaller).toContain('!insertmacro removeNotificationEntries')
  const { win } = packageConfiguration(settings)
  for (const name of ['${SHORTCUT_NAME}', win!.executableName])
    expect(await readSetup()).toContain(`\\Start Menu\\Programs\\${name}.lnk"`)
})

test('an installed client finds what its setup made', async () => {
  const { nsis, mac } = packageConfiguration(settings)
  const installer = nsis!.artifactName!.replace('${version}', '2.3.4')
  const build = { apiOrigin: 'https://vostrala.example', version: '2.3.4', arch: 'x64', edition: mainEdition }
  expect(installerDownloadUrl(build)).toMatch(new RegExp(`/${installer}$`))
  // If both programs had the same identifier, macOS would take the shell's program for the daemon.
  expect(mac!.helperBundleId).not.toBe(daemonIdentity(APP_ID).label)

  const setup = await readSetup()
  // The setup ends every program whose path begins with the path of this folder. It must not end the helper.
  const folder = /define APP_FILENAME "(.+)"/.exec(setup)![1]!.toLowerCase()
  for (const { systemFolder } of [mainEdition, secondEdition])
    expect(systemFolder.toLowerCase().startsWith(folder)).toBe(false)
  expect(setup).toContain(`delete ${mainEdition.service}'`)
  expect(setup).toContain(`\\${mainEdition.systemFolder}"`)
})
