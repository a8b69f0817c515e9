import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { site } from '@vostrala/site'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { holdBackChat, startClient, type Client } from './client'

// One client for all: each test leaves it signed in, with its main window open.
let client: Client
let page: Page
beforeAll(async () => {
  // The client runs as on Windows, because it has no tray on Linux.
  client = await startClient({ platform: 'win32' })
  holdBackChat(client)
  page = await client.signIn()
})
afterAll(() => client.stop())

/** Calls the bridge as a feature of the page would. The function runs in the page. */
async function ask<Reply, Given = void>(
  call: (machine: MainWindowBridge, given: Given) => Reply,
  given?: Given,
): Promise<Awaited<Reply>> {
  const machine = await page.evaluateHandle('vostrala')
  return (await machine.evaluate(call as never, given)) as Awaited<Reply>
}
const windowsAt = async (address: string) =>
  (await client.desktop.windows()).filter(({ url }) => url.includes(address))
const mainWindow = async () => (await windowsAt('/renderer/index.html'))[0]!
const soon = <T>(check: () => T) => vi.waitFor(check, 15_000)

/** Closes the main window instead of hiding it. The client keeps running in the tray. */
async function closeForGood() {
  await ask(({ prefs }) => prefs.set({ hideToTray: false }))
  await client.desktop.closeWindow((await mainWindow()).id)
  await soon(async () => expect(await client.desktop.windows()).toEqual([]))
  await soon(() => expect(page.isClosed()).toBe(true))
}

const trayLabels = async () => (await client.desktop.tray())!.menu.map(({ label }) => label)

test('the tray keeps a closed window within reach and follows the page', async () => {
  await soon(async () => expect(await trayLabels()).toEqual(['打开主界面', '展开社交栏', '', '退出']))
  const room = { id: '7', name: '夜里开黑' }
  await ask(({ tray }, room) => tray.setState({ room, micOn: true, unread: 3 }), room)
  await soon(async () => expect(await trayLabels()).toContain('在房间：夜里开黑'))
  expect((await client.desktop.tray())!.toolTip).toContain('夜里开黑 · 3 条未读')

  const { id } = await mainWindow()
  for (const _time of ['first', 'second']) {
    await client.desktop.closeWindow(id)
    await expect.poll(mainWindow).toMatchObject({ id, isVisible: false })
    await client.desktop.clickTray()
    await soon(async () => expect(await mainWindow()).toMatchObject({ isVisible: true, isFocused: true }))
  }
  expect(await client.desktop.notifications()).toMatchObject([{ title: '沃斯拉还在后台运行' }])
})

test('a page that is loaded again in the tray learns that it is hidden', async () => {
  await client.desktop.closeWindow((await mainWindow()).id)
  await page.reload()
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
  await ask(
    ({ window }) => void window.onVisibilityChange((shown) => void Object.assign(globalThis, { shown })),
  )
  await expect.poll(() => page.evaluate('globalThis.shown')).toBe(false)
  await client.desktop.clickTray()
  await expect.poll(() => page.evaluate('globalThis.shown')).toBe(true)
})

test('a link given to a second start arrives: hidden in the tray, loading, or closed', async () => {
  await client.desktop.closeWindow((await mainWindow()).id)
  await client.startAgain(['vostrala://room/abcd'])
  await page.waitForURL('**#/join/ABCD')
  await expect.poll(mainWindow).toMatchObject({ isVisible: true })

  const { hang, clear } = client.platform.controls.next
  // The page can't start before it has this answer, so the link arrives while the page is still loading.
  hang('GET /public/features')
  await page.evaluate(() => location.reload())
  await client.startAgain(['vostrala://event/spring-cup'])
  clear()
  await page.waitForURL('**#/events/spring-cup')

  await closeForGood()
  await client.startAgain(['vostrala://room/wxyz'])
  page = await client.page()
  await page.waitForURL('**#/join/WXYZ')
})

test.each([
  ['a click on the tray', () => client.desktop.clickTray()],
  ['its social entry', () => client.desktop.chooseMenu('tray', '展开社交栏')],
  ['a second start', () => client.startAgain()],
])('a window that was really closed comes back by %s', async (_case, open) => {
  await closeForGood()
  await open()
  page = await client.page()
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
})

test('a card gathers the news of its conversation, waits under the pointer, and leads there', async () => {
  const { userId } = client.platform.accounts[0]!
  const notify = (conversationId: number, seq: number) =>
    ask(({ notifications }, message) => notifications.show(message), {
      userId,
      conversationId,
      seq,
      title: `会话${conversationId}`,
      body: `第${seq}条`.repeat(seq * 40),
      kind: 'message' as const,
      avatarUrl: `${site.apiOrigin}/media/pictures/avatar/1001.svg`,
    })
  await ask(({ notifications, social }, userId) => {
    notifications.configure({ userId, enabled: true })
    social.onNavigate((navigation) => void Object.assign(window, { navigated: navigation }))
  }, userId)
  await notify(5, 1)
  const card = await client.page('notification-card.html')
  await card.getByRole('article').hover()
  await notify(5, 2)
  await card.getByText('2 条新消息').waitFor()
  await card.locator('img').waitFor()
  await notify(6, 1)
  await soon(async () => {
    const { height } = (await card.getByRole('article').boundingBox())!
    const standing = { isVisible: true, isFocused: false, bounds: { width: 356, height: Math.ceil(height) } }
    expect(await windowsAt('notification-card')).toMatchObject([standing, standing])
  })

  // Moves the clock forward, so that the test doesn't have to wait until a card closes by itself.
  await client.evaluate(() => {
    const now = Date.now
    Date.now = () => now() + 10_000
  })
  await soon(async () => expect(await windowsAt('notification-card')).toHaveLength(1))
  await card.getByRole('button', { name: '打开会话5的会话' }).click()
  await soon(async () => {
    expect(await page.evaluate('window.navigated')).toEqual({ view: 'messages', conversationId: 5 })
    expect(await windowsAt('notification-card')).toEqual([])
  })
})

test("the partner's panel gets nothing of the client, and its pictures load in ours", async () => {
  const url = `https://${site.cloudPanelHost}/hosts/3`
  await ask(({ app }, url) => app.openCloudPanel({ hostId: 3, url, title: '周末的服务器' }), url)
  const panel = await client.page(url)
  expect(await panel.evaluate(() => 'vostrala' in window)).toBe(false)
  expect(await panel.evaluate(() => Notification.requestPermission())).toBe('denied')
  await panel.evaluate(() => void (location.href = 'https://docs.test/'))
  await soon(async () => expect(await client.desktop.opened()).toEqual(['https://docs.test/']))
  const shown = await windowsAt(url)
  expect(shown).toMatchObject([{ title: '周末的服务器' }])
  await client.desktop.closeWindow(shown[0]!.id)
  await soon(async () => expect(await client.desktop.windows()).toHaveLength(1))

  const picture = `https://${site.cloudAssetHost}/assets/logo.svg`
  await page.evaluate((src) => Object.assign(new Image(), { src }).decode(), picture)
})

test('a picture from the net is drawn by the page, copied and saved', async () => {
  const dataUrl = await ask(async ({ app }, url) => {
    const picture = Object.assign(new Image(), { src: await app.readImage(url) })
    await picture.decode()
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 })
    canvas.getContext('2d')!.drawImage(picture, 0, 0)
    const dataUrl = canvas.toDataURL()
    await app.copyImage({ dataUrl })
    return dataUrl
  }, `${site.apiOrigin}/media/pictures/logo/blocks.svg`)
  expect(await client.desktop.clipboardImage()).toEqual({ width: 40, height: 30 })

  const saved = ask(({ app }, dataUrl) => app.saveImage({ dataUrl, suggestedName: '战绩' }), dataUrl)
  const file = path.join(client.folder, '战绩.png')
  await client.desktop.answerDialog(file)
  expect(await saved).toBe(file)
  expect((await readFile(file)).toString('latin1', 1, 4)).toBe('PNG')
})

test('a game of the catalog starts through Steam once that is installed', async () => {
  await ask(({ catalog }) => catalog.refresh())
  const launch = () => ask(({ games }) => games.launch('群岛争霸'))
  expect(await launch()).toEqual({ ok: false, reason: { state: 'no-steam' } })
  await client.desktop.setSchemeOwner('steam', 'Steam')
  expect(await launch()).toEqual({ ok: true })
  expect((await client.desktop.opened()).at(-1)).toBe('steam://launch/731180/dialog')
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
  await ask(({ app }, { number, url }) => app.openPaymentWindow(number, url), order)
  const checkout = await client.page('/gateway.do')
  const opened = await client.desktop.opened()
  await checkout.evaluate(() => {
    window.open('https://elsewhere.test/')
    location.href = 'https://elsewhere.test/'
  })
  await checkout.getByRole('button', { name: '付款并返回' }).click()
  await page.waitForURL(`**#/payment/result/${order.number}`)
  await soon(async () => expect(await client.desktop.windows()).toHaveLength(1))
  expect(await client.desktop.opened()).toEqual(opened)
})

test('an error of the page is reported once, without passwords and tokens', async () => {
  const { errors } = client.platform.controls.telemetry
  const token = await ask(async ({ prefs }) => (await prefs.get()).token!)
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
  await ask(({ tray }) => tray.setState({ room: { id: '7', name: '夜里开黑' }, micOn: false, unread: 0 }))
  await soon(async () => expect(await trayLabels()).toContain('在房间：夜里开黑'))
  const { games } = await ask(({ catalog }) => catalog.get())
  const covers = games.map(({ cover_url }) => new URL(cover_url).hostname)
  const media = path.join(await client.desktop.folder('userData'), 'media')
  await soon(async () => expect(await readdir(media)).toEqual(expect.arrayContaining(covers)))
  await client.quit()
  const goodbye = controls.requests.slice(before).map(({ method, path }) => `${method} ${path}`)
  expect(goodbye.indexOf('POST /rooms/7/leave')).toBeGreaterThanOrEqual(0)
  expect(goodbye.indexOf('DELETE /auth/client-online')).toBeGreaterThan(
    goodbye.indexOf('POST /rooms/7/leave'),
  )

  controls.down()
  await client.restart()
  page = await client.page()
  const shown = await ask(async ({ catalog }) => {
    const { games } = await catalog.get()
    const pictures = games.map(({ cover_url }) => Object.assign(new Image(), { src: cover_url }))
    await Promise.all(pictures.map((picture) => picture.decode()))
    return pictures.map(({ src }) => new URL(src).protocol)
  })
  expect(new Set(shown)).toEqual(new Set(['vsl-media:']))
})
