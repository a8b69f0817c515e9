import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { decodePng } from '../dev/shell/png'
import { startClient, type Client } from './client'

// Each scene is examined ten times: in two themes and five widths.
vi.setConfig({ testTimeout: 180_000 })

const ROOM = 2001
const notes = `## 新功能
- 房间里可以**分队语音**了，见[说明](https://www.vostrala.com/help)
${'- 修复了睡眠唤醒后掉线的问题\n'.repeat(30)}
\`\`\`
vostrala-netcli status --verbose && vostrala-netcli peers --all --format json
\`\`\``

let client: Client
afterEach(() => client.stop())

/** Signs in as a user without a phone number, who gets every notice there is. The page follows the system's colours. */
async function signInAsGuest(platform: 'win32' | 'darwin' = 'win32') {
  client = await startClient({ platform, withHelper: true })
  const account = client.platform.accounts.find(({ code }) => !code)!
  const page = await client.signIn(account)
  if (platform === 'darwin')
    await page.addInitScript(() => Object.defineProperty(navigator, 'userAgent', { value: 'Macintosh' }))
  await page.evaluate(() => window.vostrala.prefs.set({ theme: 'auto' }))
  return { page, user: account.userId, controls: client.platform.controls }
}

/** Sends the pages a state as the main process does. Used for work that needs a real machine. */
const tellPage = (channel: string, state: object) =>
  client.evaluate(
    ({ BrowserWindow }, message) => {
      for (const { webContents } of BrowserWindow.getAllWindows())
        webContents.send(message.channel, message.state)
    },
    { channel, state },
  )

/** Runs in the page. Finds parts of the title bar and the navigation that overlap or lie outside the window. */
function crowdedPieces() {
  const pieces = [...document.querySelectorAll('.title-bar :is(button, .brand, .version), nav a')]
    .filter((piece) => piece.checkVisibility())
    .map((piece) => ({ name: piece.ariaLabel ?? piece.textContent, box: piece.getBoundingClientRect() }))
  const meet = (one: DOMRect, other: DOMRect) =>
    one.top < other.bottom &&
    other.top < one.bottom &&
    one.left < other.right - 1 &&
    other.left < one.right - 1
  return pieces
    .filter(
      ({ box }) =>
        box.right > innerWidth || pieces.some((other) => other.box !== box && meet(box, other.box)),
    )
    .map(({ name }) => `crowded: ${name}`)
}

/** 961 is the narrowest window in which the navigation shows its words in the title bar. */
async function expectFlawless(page: Page, widths = [380, 600, 960, 961, 1400]) {
  const flaws: string[] = []
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme })
    for (const width of widths) {
      await page.setViewportSize({ width, height: 700 })
      const found = [...(await findFlaws(page)), ...(await page.evaluate(crowdedPieces))]
      flaws.push(...found.map((flaw) => `${colorScheme} ${width}: ${flaw}`))
    }
  }
  expect(flaws).toEqual([])
}

test.each(['win32', 'darwin'] as const)('on %s the frame holds every notice at once', async (platform) => {
  const { page, user, controls } = await signInAsGuest(platform)
  controls.releases.publish({ version: '1.2.0' })
  controls.support.announce({
    id: 1,
    kind: 'maintenance',
    level: 'warning',
    title: '今晚 23:00 服务器维护',
    body: '预计持续 30 分钟。',
    link: 'https://www.vostrala.com/status',
    game: '',
  })
  await page.reload()
  await page.getByRole('button', { name: '稍后再说' }).click()
  controls.rooms.seat(ROOM, user)
  await page.evaluate((id) => (location.hash = `#/room/${id}`), ROOM)
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  await page.getByRole('link', { name: '野球场' }).click()
  await page.getByRole('button', { name: '展开', exact: true }).click()
  await page.getByRole('button', { name: '去绑定' }).waitFor()
  await page.getByRole('button', { name: '返回房间 新档第一天' }).focus()
  expect(await page.getByRole('button', { name: '最小化' }).count()).toBe(platform === 'win32' ? 1 : 0)

  await expect.poll(() => controls.isConnected(user)).toBe(true)
  const startsAt = new Date(Date.now() + 3_600_000).toISOString()
  controls.push(user, { type: 'push.event.reminder', title: '方块冬季杯', starts_at: startsAt })
  await page.getByText('「方块冬季杯」一小时后开赛').waitFor()
  await expectFlawless(page)

  // This page has a picture behind the title bar, whose words must stay readable.
  await page.getByRole('button', { name: '去看看' }).click()
  await page.getByRole('heading', { name: '方块冬季杯' }).waitFor()
  await expectFlawless(page, [380, 1400])
})

test('every medal can be read, whatever its colour, for as long as the pointer rests on it', async () => {
  const { page, user, controls } = await signInAsGuest()
  await page.clock.install()
  await page.reload()
  // These parts would push the notice away from the pointer if they appeared later.
  for (const name of ['去绑定', '展开']) await page.getByRole('button', { name, exact: true }).waitFor()
  await page.getByLabel('社交层', { exact: true }).waitFor()
  await expect.poll(() => controls.isConnected(user)).toBe(true)
  const kinds = [{ rarity: 'common' }, { rarity: 'rare' }, { rarity: 'epic' }, { rarity: 'legendary' }]
  const medals = [...kinds, { color: '#ffffff' }, { color: '#101060' }].map((kind, id) => ({
    ...kind,
    id,
    name: `头衔${id}`,
  }))
  await page.setViewportSize({ width: 600, height: 700 })
  await page.clock.pauseAt(Date.now() + 10_000)
  controls.push(user, { type: 'push.medal.awarded', medals })
  const notice = page.getByText('恭喜获得头衔「头衔0」等 6 个')
  await notice.hover()
  await page.clock.fastForward(10_000)
  await page.clock.resume()
  await expectFlawless(page, [600])
  expect(await notice.isVisible()).toBe(true)
  await page.mouse.move(0, 0)
  await notice.waitFor({ state: 'detached' })
})

test('however long the notes of an update, its progress and its failure stay in sight', async () => {
  const { page, controls } = await signInAsGuest()
  controls.releases.publish({ version: '1.2.0', title: '冬季更新', notes, deprecated: true })
  await page.reload()
  await page.getByRole('dialog', { name: '发现新版本 v1.2.0' }).waitFor()
  const download = { version: '1.2.0', percent: 42, transferred: 42e6, total: 1e8, bytesPerSecond: 3e6 }
  for (const [state, role] of [
    [{ status: 'downloading' }, 'progressbar'],
    [{ status: 'error', error: '网络连接失败' }, 'alert'],
  ] as const) {
    await tellPage('update:state-changed', { ...download, ...state })
    const shown = page.getByRole('dialog').getByRole(role)
    await shown.waitFor()
    await expectFlawless(page, [1400, 600, 380])
    const inSight = await shown.evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
    expect(inSight).toBe(true)
  }
})

test('a wide table in the notes of an update scrolls by itself and keeps its alignment', async () => {
  const { page, controls } = await signInAsGuest()
  controls.releases.publish({ version: '1.2.0', notes: `${'| Windows '.repeat(14)}\n${'| -: '.repeat(14)}` })
  await page.reload()
  const table = await page.locator('.release').evaluate((box) => ({
    widensNotes: box.scrollWidth > box.clientWidth,
    alignment: getComputedStyle(box.querySelector('th')!).textAlign,
  }))
  expect(table).toEqual({ widensNotes: false, alignment: expect.stringContaining('right') })
})

test('a stay is rated by keyboard, and a server that hangs keeps nobody in the dialog', async () => {
  const { page, user, controls } = await signInAsGuest()
  for (const room of [ROOM, ROOM + 1]) {
    controls.rooms.seat(room, user)
    controls.rooms.unseat(room, user)
  }
  await page.reload()
  const dialog = page.getByRole('dialog', { name: '这一局怎么样？' })
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await dialog.waitFor()
  const asked = await dialog.locator('.room').textContent()
  await press('Escape', 'Tab', 'Tab', 'Tab', 'Tab', 'Space')
  await dialog.getByText('不错').waitFor()
  await expectFlawless(page, [380, 1400])
  await dialog.getByRole('button', { name: '提交评价' }).press('Enter')

  await dialog.filter({ hasNotText: asked!.split('·')[0]!.trim() }).waitFor()
  controls.next.hang('POST /rooms/{id}/rate')
  await press('Tab', 'Space')
  await dialog.getByRole('button', { name: '提交评价' }).press('Enter')
  await dialog.getByRole('button', { name: '下次再说' }).press('Enter')
  await dialog.waitFor({ state: 'detached' })
})

test('a capture of the screen carries the watermark in both themes, also over a dialog that opens later', async () => {
  const { page, controls } = await signInAsGuest()
  controls.releases.publish({ version: '1.2.0', notes: '好' })
  await page.reload()
  await page.getByRole('button', { name: '稍后再说' }).click()
  await page.getByRole('button', { name: '升级到 v1.2.0' }).click()

  /** Returns the green values in a part of the dialog that seems to have a single colour. */
  async function shades() {
    const { x, y, width, height } = (await page.locator('dialog .release').boundingBox())!
    const clip = { x: x + 130, y: y + 4, width: width - 150, height: height - 8 }
    const { pixels } = decodePng(await page.screenshot({ clip }))!
    return [...new Set(pixels.filter((_value, at) => at % 4 === 1))].sort()
  }
  await page.emulateMedia({ colorScheme: 'dark' })
  await expect.poll(shades).toEqual([0x0e, 0x0f])
  await page.emulateMedia({ colorScheme: 'light' })
  await expect.poll(shades).toEqual([0xf4, 0xf5])

  // When the watermark raises itself, this causes a `toggle` event. It must not react to that by raising itself again.
  const raised = await page.locator('.watermark').evaluate(async (layer) => {
    let count = 0
    layer.addEventListener('toggle', () => (count += 1))
    for (let frame = 0; frame < 5; frame += 1) await new Promise(requestAnimationFrame)
    return count
  })
  expect(raised).toBe(0)
})
