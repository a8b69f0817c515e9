import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, writeFileSync } from 'node:fs'
import iconv from 'iconv-lite'
import { expect, onTestFinished, test } from 'vitest'
import { installerDownloadUrl, systemComponentsUrl } from './downloads'
import { mainEdition, secondEdition } from './editions'
import { readRegistryPath } from './registry'
import { systemInstallResourcesDir } from './system-install'

const answer = (name: string, value: string) =>
  `\r\nHKEY_LOCAL_MACHINE\\X\r\n    ${name}    REG_SZ    ${value}\r\n\r\n`

test('reads the installation folder in the code page of the machine', () => {
  const runSync = (_file: string, args: string[]) =>
    args.includes('OEMCP')
      ? Buffer.from(answer('OEMCP', '950'))
      : iconv.encode(answer('SystemInstallLocation', 'D:\\遊戲\\Vostrala System'), 'cp950')
  expect(systemInstallResourcesDir(mainEdition, { env: {}, exists: () => false, runSync })).toBe(
    'D:\\遊戲\\Vostrala System\\resources',
  )
})

const chinese = 'D:\\游戏\\Vostrala System'
const standard = 'C:\\Program Files\\Vostrala System'

test.each([
  ['a text', String.raw`"SystemInstallLocation"="D:\\游戏\\Vostrala System"`, chinese],
  [
    'an expandable text',
    '"SystemInstallLocation"=hex(2):44,00,3a,00,5c,00,\\\r\n  38,6e,0f,62,00,00',
    'D:\\游戏',
  ],
  ["only a subkey's value", '[HKEY_LOCAL_MACHINE\\X\\Y]\r\n"SystemInstallLocation"="D:\\\\Y"', standard],
  ['nothing, as it fails', null, standard],
])('a folder printed as question marks is read from an export that holds %s', (_case, lines, folder) => {
  let exported = ''
  function runSync(_file: string, [command, _key, file]: string[]) {
    if (command === 'query') return Buffer.from(answer('SystemInstallLocation', 'D:\\??\\Vostrala System'))
    exported = file!
    if (!lines) throw new Error('exit code 1')
    const head = '\uFEFFWindows Registry Editor Version 5.00\r\n\r\n[HKEY_LOCAL_MACHINE\\X]'
    writeFileSync(exported, `${head}\r\n${lines}\r\n\r\n`, 'utf16le')
    return Buffer.alloc(0)
  }
  const found = systemInstallResourcesDir(mainEdition, { env: {}, exists: () => false, runSync })
  expect([found, existsSync(exported)]).toEqual([`${folder}\\resources`, false])
})

const reg = (...args: string[]) => execFileSync('reg.exe', args)

test.runIf(process.platform === 'win32').each(['REG_SZ', 'REG_EXPAND_SZ'])(
  "reads a Chinese folder from this machine's registry as %s",
  (type) => {
    const key = `HKCU\\Software\\vostrala-test-${randomUUID()}`
    reg('add', key, '/v', 'Folder', '/t', type, '/d', chinese, '/f')
    onTestFinished(() => void reg('delete', key, '/f'))
    expect(readRegistryPath(reg, key, 'Folder')).toBe(chinese)
  },
)

test.each([
  [
    'where it stands',
    (file: string) => file.startsWith('E:\\Windows'),
    'E:\\Windows\\Vostrala System\\resources',
  ],
  ['where it should stand', () => false, 'E:\\Program Files\\Vostrala System\\resources'],
])('without a registry entry it looks %s', (_case, exists, expected) => {
  const runSync = () => {
    throw new Error('exit code 1')
  }
  const env = { SystemRoot: 'E:\\Windows', ProgramFiles: '\\\\server\\share' }
  expect(systemInstallResourcesDir(mainEdition, { env, exists, runSync })).toBe(expected)
})

test('offers downloads for builds that the platform has', () => {
  const build = {
    apiOrigin: 'https://api.vostrala.com',
    version: '1.2.3-beta.1',
    arch: 'x64',
    edition: mainEdition,
  }
  expect(installerDownloadUrl(build)).toBe(
    'https://api.vostrala.com/api/v1/public/client/dl/vostrala-1.2.3-beta.1-x64-setup.exe',
  )
  expect(installerDownloadUrl({ ...build, edition: secondEdition })).toMatch(
    /-wandertuft-.*\?variant=wandertuft$/,
  )
  expect(installerDownloadUrl({ ...build, arch: 'arm64' })).toBeNull()
  expect(systemComponentsUrl({ ...build, arch: 'arm64' })?.search).toBe(
    '?version=1.2.3-beta.1&arch=arm64&variant=offline',
  )
  expect(systemComponentsUrl({ ...build, version: '1.2' })).toBeNull()
  expect(systemComponentsUrl({ ...build, apiOrigin: 'http://api.vostrala.com' })).toBeNull()
})
