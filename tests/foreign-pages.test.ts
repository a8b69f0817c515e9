import { copyFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { site } from '@vostrala/site'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { startClient, type Client } from './client'

declare const vostrala: MainWindowBridge

let client: Client
let page: Page
/** The address of a file on the user's machine that isn't part of the client. */
const foreign = (name: string) => pathToFileURL(path.join(client.folder, name))
const withHost = ({ pathname }: URL) => `//localhost${pathname}`

beforeAll(async () => {
  client = await startClient()
  await writeFile(foreign('foreign.html'), '<!doctype html><title>foreign</title>')
  await writeFile(foreign('foreign.js'), 'window.hasRun = true')
  await copyFile(path.join(import.meta.dirname, '../build/icon.png'), foreign('foreign.png'))
  page = await client.signIn()
})
afterAll(() => client.stop())

test('no file outside the pages’ folder loads: not in a page, not as a window, not for the main process', async () => {
  const load = (tag: 'img' | 'script', src: string) =>
    page.evaluate(
      ([tag, src]) =>
        new Promise((resolve) => {
          const events = { onload: () => resolve('loaded'), onerror: () => resolve('refused') }
          document.head.append(Object.assign(document.createElement(tag), events, { src }))
        }),
      [tag, src] as const,
    )
  expect(await load('img', withHost(foreign('foreign.png')))).toBe('refused')
  expect(await load('script', foreign('foreign.js').href)).toBe('refused')

  const failures = await client.evaluate(async ({ BrowserWindow, net }, url) => {
    const window = new BrowserWindow({ show: false })
    const outcomes = await Promise.allSettled([window.loadURL(url), net.fetch(url)])
    window.destroy()
    return outcomes.map((outcome) => outcome.status === 'rejected' && String(outcome.reason))
  }, foreign('foreign.html').href)
  expect(failures).toEqual(Array(2).fill(expect.stringContaining('ERR_BLOCKED_BY_CLIENT')))
})

test('the main window is not led away to a file', async () => {
  const isKept = client.evaluate(
    ({ BrowserWindow }, url) =>
      new Promise((resolve) => {
        const { webContents } = BrowserWindow.getAllWindows()[0]!
        webContents.once('will-navigate', ({ defaultPrevented }) => resolve(defaultPrevented))
        void webContents.executeJavaScript(`location.href = ${JSON.stringify(url)}`)
      }),
    withHost(foreign('foreign.html')),
  )
  expect(await isKept).toBe(true)
  expect(await client.desktop.opened()).toEqual([])
})

test('the page is refused its own clipboard, and copies through the bridge', async () => {
  const own = page.evaluate(() => navigator.clipboard.writeText('甲').catch(({ name }: Error) => name))
  expect(await own).toBe('NotAllowedError')
  await page.evaluate(() => vostrala.app.copyText('乙'))
  expect(await client.evaluate(({ clipboard }) => clipboard.readText())).toBe('乙')
})

test('a screen capture that is refused is no error of the client', async () => {
  const outcomes = await page.evaluate(async () => {
    const [source] = await vostrala.app.listMatchCaptureSources()
    await vostrala.app.selectMatchCaptureSource(source!.id, false)
    return navigator.mediaDevices.getDisplayMedia({ audio: true }).catch(({ name }: Error) => name)
  })
  expect(outcomes).toBe('NotAllowedError')
  // The client's output arrives in order, so an error would come before this line.
  await client.evaluate(() => console.warn('after the refusal'))
  await vi.waitFor(() => expect(client.output()).toContain('after the refusal'), 15_000)
  expect(client.output()).toContain('拒绝屏幕采集：请求了声音但未选择采集声音')
  expect(client.output()).not.toContain('TypeError')
})

test('the platform and the payment gateway get a User-Agent in ASCII', async () => {
  await page.evaluate(async (apiOrigin) => {
    const { token } = await vostrala.prefs.get()
    const reply = await fetch(`${apiOrigin}/api/v1/orders`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: JSON.stringify({ kind: 'ticket', quantity: 1, gateway: 'alipay' }),
    })
    const { order, pay } = await reply.json()
    await vostrala.app.openPaymentWindow(order.order_no, pay.redirect_url)
  }, site.apiOrigin)
  const { requests } = client.platform.controls
  expect(requests.map(({ path }) => path)).toContain('/gateway.do')
  for (const { path, headers } of requests)
    expect(headers['user-agent'], path).toMatch(/^[ -~]*vostrala[ -~]+$/i)
})

/** Returns the addresses of the pages that get a message which the main process sends to every window. */
const hearers = () =>
  client.evaluate(({ BrowserWindow, powerMonitor }) => {
    const heard: string[] = []
    const pages = BrowserWindow.getAllWindows().map(({ webContents }) => webContents)
    for (const page of pages) page.send = () => void heard.push(page.getURL())
    powerMonitor.emit('resume')
    for (const page of pages) Reflect.deleteProperty(page, 'send')
    return heard
  })

test('a payment window hears nothing of the client', async () => {
  const shown = (await client.desktop.windows()).map(({ url }) => url)
  expect(shown).toContainEqual(expect.stringContaining('/gateway.do'))
  expect(await hearers()).toEqual([page.url()])
})

// This test must be the last, because the main window stays on the foreign page.
test('a foreign page that came into the main window all the same finds every channel closed', async () => {
  await client.evaluate(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()
      .find(({ webContents }) => webContents.getURL().startsWith('file:'))!
      .loadURL('data:text/html,foreign'),
  )
  await page.waitForURL('data:text/html,foreign')
  const answers = await page.evaluate(() =>
    Promise.all(
      [vostrala.prefs.get(), vostrala.app.info()].map((reply) => reply.catch(({ message }) => message)),
    ),
  )
  expect(answers).toEqual(['无效窗口', '无效窗口'])
  expect(await hearers()).toEqual([])
})
