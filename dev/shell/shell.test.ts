import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer, type Server } from 'node:https'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { devCertificate } from './certificate'
import { launch, type Shell } from './launch'

// A browser may start slowly on a busy machine.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 })

const application = path.join(import.meta.dirname, 'fixture')
const home = mkdtempSync(path.join(os.tmpdir(), 'vostrala-'))
const hosts = ['one.test', 'two.test']
let server: Server
let shell: Shell
let requests: { url: string; referer: string | undefined }[] = []

beforeAll(async () => {
  server = createServer(await devCertificate(hosts), ({ url = '', headers }, response) => {
    requests.push({ url: `${headers.host}${url}`, referer: headers.referer })
    // Many servers send raw UTF-8 bytes in this header.
    const moved = url === '/moves' ? { location: Buffer.from('https://two.test/图').toString('latin1') } : {}
    response.writeHead(url === '/moves' ? 302 : 200, {
      'content-type': 'text/html',
      'access-control-allow-origin': '*',
      ...moved,
    })
    response.end(`<title>${headers.host}${url}</title>`)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  shell = await launch({ application, home, hosts: Object.fromEntries(hosts.map((host) => [host, port])) })
})

afterAll(async () => {
  await shell.kill()
  server.closeAllConnections()
  server.close()
  await rm(home, { recursive: true, force: true, maxRetries: 10 })
})

/** Calls `run` in the main process, with a window that shows the fixture's page and has its bridge. */
function withPage<Result>(
  run: (window: Electron.BrowserWindow, electron: typeof Electron.CrossProcessExports) => Result,
) {
  return shell.evaluate(
    async (electron, { folder, source }) => {
      const window = new electron.BrowserWindow({ webPreferences: { preload: `${folder}/bridge.cjs` } })
      await window.loadFile(`${folder}/page.html`)
      try {
        // oxlint-disable-next-line no-new-func -- the function crosses over as text
        return (await new Function('window', 'electron', `return (${source})(window, electron)`)(
          window,
          electron,
        )) as Awaited<Result>
      } finally {
        if (!window.isDestroyed()) window.destroy()
      }
    },
    { folder: application, source: String(run) },
  )
}

test('a bridge runs before the page, in a world of its own, and carries values both ways as they are', async () => {
  const result = await withPage(async ({ webContents }, { ipcMain }) => {
    const page = (code: string) => webContents.executeJavaScript(code)
    const heard: unknown[] = []
    ipcMain.handleOnce('request', (event, ...args) => {
      heard.push(
        event.sender === webContents,
        event.senderFrame === webContents.mainFrame,
        args[0] instanceof Map,
      )
      return [...args, new Date(7)]
    })
    const reply =
      await page(`bridge.request(new Map([['a', undefined]]), new Uint8Array([1, 2])).then(([map, bytes, date]) =>
      [map.has('a') && map.get('a') === undefined, bytes instanceof Uint8Array && bytes[1], date instanceof Date && +date])`)
    webContents.send('push', { since: new Date(5) })
    webContents.send('push', 'second')
    const until = (condition: string) =>
      page(`new Promise(function look(done) { if (${condition}) done(); else setTimeout(look, 10, done) })`)
    await until('heard.length === 2')
    const pushed = await page(`stop(); bridge.subscribe((value) => (window.last = value));
      [heard[0].since instanceof Date, heard[1]]`)
    webContents.send('push', 'after the end')
    await until(`window.last === 'after the end'`)
    return {
      heard,
      reply,
      pushed,
      left: await page('heard.length'),
      worlds: await page('[bridge.seenAtStart, typeof require, typeof ipcRenderer, Object.isFrozen(bridge)]'),
    }
  })
  expect(result).toEqual({
    heard: [true, true, true],
    reply: [true, 2, 7],
    pushed: [true, 'second'],
    left: 2,
    worlds: ['undefined', 'undefined', 'undefined', true],
  })
})

test('a request fails in the page with the texts of the shell', async () => {
  const texts = await withPage(async ({ webContents }, { ipcMain }) => {
    const failure = (code: string) =>
      webContents.executeJavaScript(`(async () => ${code})().catch((error) => error.message)`)
    const missing = await failure('bridge.request()')
    ipcMain.handle('request', () => {
      throw new TypeError('不行')
    })
    const refused = await failure('bridge.request()')
    ipcMain.removeHandler('request')
    // Vue's reactive state is such a proxy. Sending it must fail here as it does in the real shell.
    return [
      missing,
      refused,
      await failure('bridge.request(new Proxy({}, {}))'),
      await failure('bridge.request({ run() {} })'),
    ]
  })
  expect(texts).toEqual([
    "Error invoking remote method 'request': Error: No handler registered for 'request'",
    "Error invoking remote method 'request': TypeError: 不行",
    'An object could not be cloned.',
    'An object could not be cloned.',
  ])
})

test('a frame inside a page is told from its main frame', async () => {
  const isMain = await shell.evaluate(async ({ BrowserWindow, ipcMain }, folder) => {
    const window = new BrowserWindow({
      webPreferences: { preload: `${folder}/bridge.cjs`, nodeIntegrationInSubFrames: true },
    })
    await window.loadFile(`${folder}/page.html`)
    const senders = new Promise((resolve) => {
      ipcMain.once('message', ({ senderFrame, sender }) =>
        resolve([senderFrame === sender.mainFrame, senderFrame?.parent === sender.mainFrame]),
      )
    })
    await window.webContents.executeJavaScript(`{
      const frame = document.body.appendChild(document.createElement('iframe'))
      frame.contentWindow.bridge.send('from inside')
    }`)
    window.destroy()
    return senders
  }, application)
  expect(isMain).toEqual([false, true])
})

test.each([
  ['a missing file', 'file:///nowhere/page.html', 'ERR_FILE_NOT_FOUND (-6)', true],
  ['an unknown host', 'https://nowhere.invalid/', 'ERR_NAME_NOT_RESOLVED (-105)', true],
  ['a redirect that the main process prevents', 'https://one.test/moves', 'ERR_ABORTED (-3)', true],
  ['a window that closes meanwhile', 'https://one.test/', 'ERR_FAILED (-2)', false],
])('loading %s fails as in the shell', async (_case, url, text, staysOpen) => {
  const failure = await shell.evaluate(
    async ({ BrowserWindow }, { url: address, staysOpen: open }) => {
      const window = new BrowserWindow()
      const codes: number[] = []
      window.webContents.on('did-fail-load', (_event, code) => codes.push(code))
      window.webContents.on('will-redirect', (event) => event.preventDefault())
      const load = window.loadURL(address).catch((error: Error) => error.message)
      if (!open) window.destroy()
      const message = await load
      if (open) window.destroy()
      return { message, codes }
    },
    { url, staysOpen },
  )
  expect(failure).toEqual({
    message: `${text} loading '${url}'`,
    codes: staysOpen ? [Number(/-\d+/.exec(text))] : [],
  })
})

test('a page leaves for another address or opens a window only as far as the main process lets it', async () => {
  const result = await withPage(async (window) => {
    const { webContents } = window
    const asked: unknown[] = []
    webContents.setWindowOpenHandler(({ url, disposition }) => {
      asked.push([url, disposition])
      return { action: 'deny' }
    })
    webContents.on('will-navigate', (event) => {
      asked.push([event.url, event.isMainFrame])
      if (!event.url.includes('allowed')) event.preventDefault()
    })
    const go = (code: string) => webContents.executeJavaScript(code, true)
    const opened = await go(`String(window.open('https://one.test/popup', '', 'width=300'))`)
    for (const address of ['https://one.test/kept-out', 'mailto:someone@one.test']) {
      const refused = new Promise((resolve) => webContents.once('will-navigate', resolve))
      await go(`location.href = '${address}'`)
      await refused
    }
    const stayed = webContents.getURL().endsWith('/page.html')
    const arrived = new Promise((resolve) =>
      webContents.once('did-finish-load', () => resolve(webContents.getURL())),
    )
    await go(`location.href = 'https://one.test/allowed'`).catch(() => {})
    return { asked, opened, stayed, arrived: await arrived }
  })
  expect(result).toEqual({
    asked: [
      ['https://one.test/popup', 'new-window'],
      ['https://one.test/kept-out', true],
      ['mailto:someone@one.test', true],
      ['https://one.test/allowed', true],
    ],
    opened: 'null',
    stayed: true,
    arrived: 'https://one.test/allowed',
  })
  expect(requests.map(({ url }) => url)).not.toContain('one.test/kept-out')
})

test('session rules act: the policy on a file page, headers on the way out, pictures of an own scheme', async () => {
  const result = await withPage(async (window, { session, nativeImage }) => {
    const { defaultSession: own } = session
    const policy = "default-src 'self'; img-src own:; connect-src https:"
    own.webRequest.onHeadersReceived(({ responseHeaders }, callback) =>
      callback({ responseHeaders: { ...responseHeaders, 'Content-Security-Policy': policy } }),
    )
    own.webRequest.onBeforeSendHeaders(
      { urls: ['https://one.test/assets/*'] },
      ({ requestHeaders }, callback) =>
        callback({ requestHeaders: { ...requestHeaders, Referer: 'https://panel.test/' } }),
    )
    const picture = nativeImage
      .createFromBitmap(Buffer.alloc(3 * 2 * 4, 255), { width: 3, height: 2 })
      .toPNG()
    own.protocol.handle(
      'own',
      ({ url }) =>
        new Response(new Uint8Array(picture), { headers: { 'content-type': 'image/png', 'x-url': url } }),
    )
    await window.loadURL(window.webContents.getURL())
    const seen = await window.webContents.executeJavaScript(`(async () => {
      const script = document.createElement('script')
      script.textContent = 'window.inline = true'
      document.body.append(script)
      const width = (src) => new Promise((done) => {
        const picture = new Image()
        picture.onload = () => done(picture.naturalWidth)
        picture.onerror = () => done('refused')
        picture.src = src
      })
      await fetch('https://one.test/assets/a')
      await fetch('https://one.test/other')
      return { inline: window.inline ?? false, own: await width('own://abc'), outside: await width('https://one.test/x.png') }
    })()`)
    own.webRequest.onHeadersReceived(null)
    own.webRequest.onBeforeSendHeaders(null)
    own.protocol.unhandle('own')
    return seen
  })
  expect(result).toEqual({ inline: false, own: 3, outside: 'refused' })
  const referers = Object.fromEntries(requests.map(({ url, referer }) => [url, referer]))
  expect(referers).toMatchObject({ 'one.test/assets/a': 'https://panel.test/', 'one.test/other': undefined })
})

test('what the main process fetches passes the session rules, and never comes with raw Chinese in its headers', async () => {
  const result = await shell.evaluate(async ({ net, session }) => {
    const { webRequest } = session.defaultSession
    const waits = await net
      .fetch('https://one.test/moves', { signal: AbortSignal.timeout(500) })
      .catch(String)
    webRequest.onBeforeSendHeaders(({ requestHeaders }, callback) =>
      callback({ requestHeaders: { ...requestHeaders, Referer: 'https://panel.test/' } }),
    )
    webRequest.onHeadersReceived(({ responseHeaders = {} }, callback) => {
      const { location = [] } = responseHeaders
      callback({ responseHeaders: { ...responseHeaders, location: location.map(encodeURI) } })
    })
    const arrived = await net.fetch('https://one.test/moves')
    webRequest.onHeadersReceived(null)
    webRequest.onBeforeSendHeaders(null)
    return [waits, await arrived.text()]
  })
  expect(result).toEqual([expect.stringContaining('TimeoutError'), '<title>two.test/%E5%9B%BE</title>'])
  expect(requests.at(-1)).toEqual({ url: 'two.test/%E5%9B%BE', referer: 'https://panel.test/' })
})

test('the main process decides on microphone, camera, notifications and screen capture', async () => {
  const result = await withPage(async ({ webContents }, { session }) => {
    const { defaultSession: own } = session
    const asked: unknown[] = []
    own.setPermissionRequestHandler((_contents, permission, callback, details) => {
      const media = 'mediaTypes' in details ? details.mediaTypes : undefined
      asked.push([permission, media, details.isMainFrame])
      callback(permission !== 'notifications' && !media?.includes('video'))
    })
    own.setPermissionCheckHandler(
      (_contents, permission, _origin, { mediaType }) => permission === 'media' && mediaType === 'audio',
    )
    own.setDisplayMediaRequestHandler(({ frame, audioRequested }, callback) => {
      asked.push(['screen', frame === webContents.mainFrame, audioRequested])
      if (audioRequested) return callback({ video: { id: 'screen:1:0', name: '' } })
      try {
        callback({})
      } catch (error) {
        asked.push((error as Error).name)
      }
    })
    const kinds = (call: string) =>
      webContents.executeJavaScript(
        `navigator.mediaDevices.${call}.then(
        (stream) => stream.getTracks().map((track) => track.kind).join(), (error) => error.name)`,
        true,
      )
    const answers = [
      await kinds('getUserMedia({ audio: true })'),
      await kinds('getUserMedia({ audio: true, video: true })'),
      await kinds('getDisplayMedia({ video: true, audio: true })'),
      await kinds('getDisplayMedia({ video: true })'),
      await webContents.executeJavaScript('Notification.requestPermission()', true),
      await webContents.executeJavaScript(`Promise.all(['microphone', 'camera'].map((name) =>
        navigator.permissions.query({ name }).then(({ state }) => state)))`),
    ]
    own.setPermissionRequestHandler(null)
    own.setPermissionCheckHandler(null)
    own.setDisplayMediaRequestHandler(null)
    return { asked, answers }
  })
  expect(result.answers).toEqual([
    'audio',
    'NotAllowedError',
    'video',
    'NotAllowedError',
    'denied',
    ['granted', 'denied'],
  ])
  expect(result.asked).toEqual([
    ['media', ['audio'], true],
    ['media', ['audio', 'video'], true],
    ['display-capture', null, true],
    ['screen', true, true],
    ['display-capture', null, true],
    ['screen', true, false],
    'TypeError',
    ['notifications', null, true],
  ])
})

test('a page that crashed says so and works again after a reload', async () => {
  const result = await withPage(async ({ webContents }) => {
    const gone = new Promise((resolve) =>
      webContents.once('render-process-gone', (_event, { reason }) => resolve(reason)),
    )
    webContents.forcefullyCrashRenderer()
    const reason = await gone
    const loaded = new Promise<void>((resolve) => webContents.once('did-finish-load', () => resolve()))
    webContents.reload()
    await loaded
    return [reason, await webContents.executeJavaScript('bridge.seenAtStart')]
  })
  expect(result).toEqual(['crashed', 'undefined'])
})

test('mapped hosts answer pages and the main process from this machine; partitions keep their storage apart', async () => {
  const result = await shell.evaluate(async ({ BrowserWindow, net }) => {
    const read = async (partition?: string) => {
      const window = new BrowserWindow({ webPreferences: partition ? { partition } : {} })
      await window.loadURL('https://one.test/storage')
      const value = await window.webContents.executeJavaScript(`localStorage.mark ??= '${partition}'`)
      window.destroy()
      return value as string
    }
    const marks = [await read(), await read('other'), await read('other'), await read()]
    return { marks, text: await (await net.fetch('https://two.test/main')).text() }
  })
  expect(result).toEqual({
    marks: ['undefined', 'other', 'other', 'undefined'],
    text: '<title>two.test/main</title>',
  })
})
