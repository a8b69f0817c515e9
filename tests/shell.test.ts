import { afterEach, expect, test, vi } from 'vitest'
import { startClient, type Client } from './client'

let client: Client
afterEach(() => client.stop())

/** The main window once it shows its page. */
async function mainWindow() {
  await (await client.page()).waitForSelector('#app > *')
  return vi.waitFor(async () => {
    const window = (await client.desktop.windows()).find(({ url }) => url.includes('/renderer/index.html'))
    expect(window).toMatchObject({ isVisible: true })
    return window!
  })
}

test('the main window opens with the page of the client and keeps its place and size over a restart', async () => {
  client = await startClient()
  const { id, bounds } = await mainWindow()
  expect(bounds).toEqual({ x: 260, y: 160, width: 1400, height: 760 })
  const place = { x: 40, y: 50, width: 1000, height: 700 }
  await client.desktop.resizeWindow(id, place)
  await client.restart()
  expect((await mainWindow()).bounds).toEqual(place)
})

test('a second start is handed to the client that runs', async () => {
  client = await startClient()
  const { id } = await mainWindow()
  await client.evaluate(({ BrowserWindow }, window) => BrowserWindow.fromId(window)!.minimize(), id)
  expect(await client.startAgain()).toBe(0)
  await vi.waitFor(async () =>
    expect(await mainWindow()).toMatchObject({ id, isMinimized: false, isFocused: true }),
  )
  expect(await client.desktop.windows()).toHaveLength(1)
})

test('the policy acts on the pages that come from files', async () => {
  client = await startClient()
  await mainWindow()
  const page = await client.page()
  const directives = page.evaluate(
    () =>
      new Promise((resolve) => {
        const refused: string[] = []
        addEventListener('securitypolicyviolation', ({ effectiveDirective }) => {
          if (refused.push(effectiveDirective) === 2) resolve(refused)
        })
        const script = document.createElement('script')
        script.textContent = 'window.injected = true'
        document.body.append(script)
        void fetch('https://elsewhere.test/').catch(() => {})
      }),
  )
  expect(await directives).toEqual(['script-src-elem', 'connect-src'])
  expect(await page.evaluate(() => 'injected' in window)).toBe(false)
})
