import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { pathWithin } from './file-url'
import { pagesFolder } from './paths'
import { isAppPageUrl } from './url-policy'

const windows = String.raw`c:\Program Files (x86)\沃斯拉\resources\app.asar\out\renderer`
const inWindows = `file:///C:/Program%20Files%20(x86)/${encodeURI('沃斯拉')}/resources/app.asar/out/renderer`
const mac = '/Applications/沃斯拉.app/Contents/Resources/app.asar/out/renderer'
const inMac = `file://${encodeURI(mac)}`
const share = String.raw`\\NAS\Games\renderer`

test.each([
  ['an installation on Windows', windows, `${inWindows}/index.html?a=1#/rooms/../7`],
  ['the same, unescaped and with backslashes', windows, `file:///${windows}\\index.html`],
  ['the same, in other letter case', windows, `${inWindows.toUpperCase()}/index.html`],
  ['an installation on macOS', mac, `${inMac}/index.html#/`],
  ['a folder with "%" and "#"', 'D:\\100% 游戏#1', 'file:///D:/100%%20游戏%231/index.html'],
  ['a folder whose accent is written apart', '/Users/Jose\u0301', 'file:///Users/Jos%C3%A9/index.html'],
  ['an installation on a share', share, 'file://nas/Games/renderer/index.html'],
  ['the same, with the host in the path', share, `file:///${share}\\index.html`],
])('our page is found in %s', (_case, folder, address) => {
  expect(pathWithin(folder, address)).toBe('index.html')
})

test.each([
  ['the same path on another machine', mac, `file://host${mac}/index.html`],
  ['the same path on "localhost"', mac, `file://localhost${mac}/index.html`],
  ['a host in the path', windows, 'file:////host/share/index.html'],
  ['the same share of another machine', share, 'file://host/Games/renderer/index.html'],
  ['a local folder named like the share', share, 'file:///nas/Games/renderer/index.html'],
  ['another drive', windows, `${inWindows.replace('C:', 'D:')}/index.html`],
  ['other letter case where it counts', mac, `${inMac.toUpperCase()}/index.html`],
  ['a sibling with the same beginning', windows, `${inWindows}-old/index.html`],
  ['the folder itself', windows, `${inWindows}/`],
  ['a way up', windows, `${inWindows}/../main/main.js`],
  ['an escaped way up', windows, `${inWindows}/%2e%2E/main/main.js`],
  ['a way up with an escaped slash', mac, `${inMac}/..%2Fmain/main.js`],
  ['a way up with an escaped backslash', windows, `${inWindows}/..%5Cmain/main.js`],
  ['a way up with a blank', windows, `${inWindows}/..%20/main/main.js`],
  ['another scheme', mac, `other://${mac}/index.html`],
  ['no address', mac, ''],
])('%s is outside', (_case, folder, address) => {
  expect(pathWithin(folder, address)).toBeNull()
})

test.each([
  ['index.html', true],
  ['voice-widget.html', true],
  ['assets/logo.svg', false],
  ['../index.html', false],
])('whether %s is a page of ours', (file, isPage) => {
  const address = `${pathToFileURL(path.join(pagesFolder, file))}#/lobby`
  expect(isAppPageUrl({ kind: 'production', rendererUrl: null }, address)).toBe(isPage)
})
