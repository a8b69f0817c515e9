import type { JSHandle, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { startClient, type Client } from './client'

// One client for all: each test leaves it signed in, with its main window open.
let client: Client
let page: Page
beforeAll(async () => {
  // There is a tray on Windows, and none on the system that runs this.
  client = await startClient({ platform: 'win32' })
  page = await client.signIn()
})
afterAll(() => client.stop())

/** What features of the page ask the machine for. */
const machine = () => page.evaluateHandle('vostrala') as Promise<JSHandle<MainWindowBridge>>
const windowsAt = async (address: string) =>
  (await client.desktop.windows()).filter(({ url }) => url.includes(address))
const mainWindow = async () => (await windowsAt('/renderer/index.html'))[0]!
const soon = <T>(check: () => T) => vi.waitFor(check, 5000)

const trayLabels = async () => (await client.desktop.tray())!.menu.map(({ label }) => label)

test('the tray keeps a closed window within reach and follows the page', async () => {
  expect(await trayLabels()).toEqual(['打开主界面', '展开社交栏', '', '退出'])
  const room = { id: '7', name: '夜里开黑' }
  await (await machine()).evaluate(({ tray }, room) => tray.setState({ room, micOn: true, unread: 3 }), room)
  await soon(async () => expect(await trayLabels()).toContain('在房间：夜里开黑'))
  expect((await client.desktop.tray())!.toolTip).toContain('夜里开黑 · 3 条未读')

  const { id } = await mainWindow()
  for (const _time of ['first', 'second']) {
    await client.desktop.closeWindow(id)
    expect(await mainWindow()).toMatchObject({ id, isVisible: false })
    await client.desktop.clickTray()
    await soon(async () => expect(await mainWindow()).toMatchObject({ isVisible: true, isFocused: true }))
  }
  expect(await client.desktop.notifications()).toMatchObject([{ title: '沃斯拉还在后台运行' }])
})

test('a link given to a second start arrives: hidden in the tray, loading, or closed', async () => {
  await client.desktop.closeWindow((await mainWindow()).id)
  await client.startAgain(['vostrala://room/abcd'])
  await page.waitForURL('**#/join/ABCD')
  expect(await mainWindow()).toMatchObject({ isVisible: true })

  const { hang, clear } = client.platform.controls.next
  // The page starts with this answer.
  hang('GET /public/features')
  await page.evaluate(() => location.reload())
  await client.startAgain(['vostrala://event/spring-cup'])
  clear()
  await page.waitForURL('**#/events/spring-cup')

  await (await machine()).evaluate(({ prefs }) => prefs.set({ hideToTray: false }))
  await client.desktop.closeWindow((await mainWindow()).id)
  await soon(async () => expect(await client.desktop.windows()).toEqual([]))
  await client.startAgain(['vostrala://room/wxyz'])
  page = await client.page()
  await page.waitForURL('**#/join/WXYZ')
})

test('a card gathers the news of its conversation, waits under the pointer, and leads there', async () => {
  const { userId } = client.platform.accounts[0]!
  const notify = async (conversationId: number, seq: number) =>
    (await machine()).evaluate(
      ({ notifications }, { ids, ...text }) => notifications.show({ ...ids, ...text, kind: 'message' }),
      {
        ids: { userId, conversationId, seq },
        title: `会话${conversationId}`,
        body: `第${seq}条`,
      },
    )
  await (
    await machine()
  ).evaluate(({ notifications }, userId) => {
    notifications.configure({ userId, enabled: true })
  }, userId)
  await notify(5, 1)
  const card = await client.page('notification-card')
  await card.getByRole('article').hover()
  await notify(5, 2)
  await card.getByText('2 条新消息').waitFor()
  await notify(6, 1)
  await soon(async () =>
    expect(await windowsAt('notification-card')).toMatchObject([{ isVisible: true }, { isVisible: true }]),
  )

  // Nobody has to wait until a card leaves by itself.
  await client.evaluate(() => {
    const now = Date.now
    Date.now = () => now() + 10_000
  })
  await soon(async () => expect(await windowsAt('notification-card')).toHaveLength(1))
  const navigation = (await machine()).evaluate(
    ({ social }) => new Promise((resolve) => void social.onNavigate(resolve)),
  )
  await card.getByRole('button', { name: '打开会话5的会话' }).click()
  expect(await navigation).toEqual({ view: 'messages', conversationId: 5 })
  await soon(async () => expect(await windowsAt('notification-card')).toEqual([]))
})

test('the checkout stays with the payment provider and returns as a link', async () => {
  const order = await page.evaluate(async () => {
    const { token } = await (window as unknown as { vostrala: MainWindowBridge }).vostrala.prefs.get()
    const reply = await fetch('https://api.vostrala.com/api/v1/orders', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: JSON.stringify({ kind: 'ticket', quantity: 1, gateway: 'alipay' }),
    })
    const { order, pay } = await reply.json()
    return { number: order.order_no as string, url: pay.redirect_url as string }
  })
  await (await machine()).evaluate(({ app }, { number, url }) => app.openPaymentWindow(number, url), order)
  const checkout = await client.page('/gateway.do')
  await checkout.evaluate(() => {
    window.open('https://elsewhere.test/')
    location.href = 'https://elsewhere.test/'
  })
  await checkout.getByRole('button', { name: '付款' }).click()
  await page.waitForURL(`**#/payment/result/${order.number}`)
  expect(await client.desktop.windows()).toHaveLength(1)
  expect(await client.desktop.opened()).toEqual([])
})

test('an error of the page is reported once, without passwords and tokens', async () => {
  const { errors } = client.platform.controls.telemetry
  const token = await (await machine()).evaluate(async ({ prefs }) => (await prefs.get()).token!)
  await page.evaluate(() => void (location.hash = '#/join/ABCD?pwd=hunter2'))
  for (const name of ['first', 'second']) {
    await page.evaluate(
      ([name, token]) => void setTimeout(() => Promise.reject(new Error(`${name} ${token}`))),
      [name, token],
    )
    await soon(() => expect(JSON.stringify(errors.at(-1))).toContain(`${name} [REDACTED]`))
  }
  expect(errors).toHaveLength(2)
  expect(JSON.stringify(errors)).toContain('/join/ABCD?pwd=[REDACTED]')
  expect(JSON.stringify(errors)).not.toContain('hunter2')
  expect(JSON.stringify(errors)).not.toContain(token)
})

test('quitting gives the room seat back; the catalog’s pictures are there without the platform', async () => {
  const { controls } = client.platform
  const before = controls.requests.length
  await (
    await machine()
  ).evaluate(({ tray }) => tray.setState({ room: { id: '7', name: '夜里开黑' }, micOn: false, unread: 0 }))
  await client.quit()
  const goodbye = controls.requests.slice(before).map(({ method, path }) => `${method} ${path}`)
  expect(goodbye.indexOf('POST /rooms/7/leave')).toBeGreaterThanOrEqual(0)
  expect(goodbye.indexOf('DELETE /auth/client-online')).toBeGreaterThan(
    goodbye.indexOf('POST /rooms/7/leave'),
  )

  controls.down()
  await client.restart()
  page = await client.page()
  const widths = await (
    await machine()
  ).evaluate(async ({ catalog }) => {
    const { games } = await catalog.get()
    const pictures = games.map(({ cover_url }) => Object.assign(new Image(), { src: cover_url }))
    await Promise.all(pictures.map((picture) => picture.decode()))
    return pictures.map(({ naturalWidth }) => naturalWidth)
  })
  expect(widths).not.toEqual([])
  expect(widths).not.toContain(0)
})

test('a page that crashes comes back', async () => {
  await client.desktop.crashPage((await mainWindow()).id)
  await soon(async () =>
    expect(
      await client.evaluate(({ BrowserWindow }) =>
        BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript('document.body.innerText'),
      ),
    ).toContain('沃斯拉'),
  )
})
