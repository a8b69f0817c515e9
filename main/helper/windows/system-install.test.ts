import iconv from 'iconv-lite'
import { expect, test } from 'vitest'
import { installerDownloadUrl, systemComponentsUrl } from './downloads'
import { mainEdition, secondEdition } from './editions'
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
