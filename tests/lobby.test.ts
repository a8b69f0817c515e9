import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'

const OPEN_ROOM = 2002
const PASSWORD_ROOM = 2007
const ROOM_OF_ANOTHER_CLUB = 2010

let client: Client
let page: Page
let me: number

const controls = () => client.platform.controls
const button = (name: string) => page.getByRole('button', { name, exact: true })
const link = (name: string) => page.getByRole('link', { name, exact: true })
const dialog = (name: string) => page.getByRole('dialog', { name })
const room = (title: string) => page.getByRole('article', { name: title })
const titles = () => page.locator('.rooms > .room h3').allTextContents()
const path = () => new URL(page.url()).hash.slice(1)
const seat = () => controls().teammates.roomOf(me)

async function choose(select: string, option: string) {
  await page.getByRole('combobox', { name: select, exact: true }).click()
  await page.getByRole('option', { name: option }).click()
}

async function expectToSitIn(roomId: number) {
  await expect.poll(path).toMatch(`/room/${roomId}`)
  await expect.poll(seat).toBe(roomId)
}

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  page = await client.signIn()
  me = client.platform.accounts[0]!.userId
})
afterAll(() => client.stop())

/** Each test starts in the lobby, on a fresh page. */
beforeEach(async () => {
  controls().next.clear()
  // The question how the last room was would cover the lobby.
  controls().next.garble('GET /rooms/pending-ratings', { body: '{"items":[]}' }, Infinity)
  await page.evaluate(() => (location.hash = '/lobby'))
  await page.reload()
  await room('熟人局').waitFor()
})
afterEach(async () => {
  controls().up()
  const roomId = seat()
  if (!roomId) return
  await page.evaluate(() => (location.hash = '/lobby'))
  // A host can't be kicked; the rooms of others stay for the next test.
  if ([OPEN_ROOM, PASSWORD_ROOM, ROOM_OF_ANOTHER_CLUB].includes(roomId)) controls().teammates.kick(roomId, me)
  else controls().teammates.dismiss(roomId)
  await button('创建房间').waitFor()
})

test('browsing: by game, tag, keyword and room code, in both layouts, and what others open arrives', async () => {
  await choose('按游戏筛选', '方块纪元')
  await expect.poll(titles).toEqual(['新档第一天，来砍树', '熟人局'])
  await button('可加入').click()
  await expect.poll(titles).toEqual(['新档第一天，来砍树'])
  await button('可加入').click()
  await button('红石').click()
  await page.getByText('没有符合条件的房间，换个筛选或者自己开一个').waitFor()

  const opened = controls().teammates.createRoom(teammates[0]!.userId, {
    title: '造个计算器',
    tags: ['红石'],
  })
  await expect.poll(titles).toEqual(['造个计算器'])
  await button('随便找个房').click()
  await dialog('给你挑了几间').getByText('造个计算器').waitFor()
  await page.keyboard.press('Escape')
  controls().teammates.dismiss(opened.id)
  await button('清除').click()

  await page.getByRole('searchbox').fill('dlbcs5')
  await expect.poll(titles).toEqual(['无尽百层'])
  await button('列表布局').click()
  const medals = room('无尽百层').getByRole('button', { name: '查看车上成员头衔' })
  await medals.click()
  await room('无尽百层').getByRole('listitem').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => medals.evaluate((element) => element === document.activeElement)).toBe(true)
  await button('方块布局').click()
})

test('a room is created once, although its first lease fails, and is entered with its network up', async () => {
  await button('创建房间').click()
  const form = dialog('创建房间')
  await form.getByLabel('房间名').fill('今晚挖矿')
  await choose('游戏', '像素地牢')
  await form.getByRole('button', { name: '带新人' }).click()
  await form.getByLabel('房间密码（可选）').fill('2468')
  controls().next.fail('POST /rooms/{id}/net/lease', { status: 503 })
  await page.keyboard.press('Enter')
  await form.getByText('服务暂时不可用').waitFor()
  const created = seat()!
  await button('继续进入房间').click()
  await expectToSitIn(created)
  expect(await page.evaluate(() => window.vostrala.overlay.state())).toMatchObject({ roomId: `${created}` })
  expect(
    controls().requests.filter(({ method, path }) => method === 'POST' && path === '/rooms'),
  ).toMatchObject([
    { body: { title: '今晚挖矿', game: '像素地牢', tags: ['带新人'], password: '2468', max_players: 32 } },
  ])

  await link('野球场').click()
  await room('今晚挖矿').getByRole('link', { name: '返回房间' }).waitFor()
  expect(await room('熟人局').getByRole('button', { name: '已在其他房间' }).isDisabled()).toBe(true)
})

test('a password room asks until the password is right, and is found again among the recent rooms', async () => {
  await room('熟人局').getByRole('link', { name: '加入' }).click()
  await dialog('输入房间密码').waitFor()
  await page.keyboard.type('1234')
  await page.keyboard.press('Enter')
  await page.getByText('房间密码不正确').waitFor()
  expect([path(), seat()]).toEqual(['/lobby', null])
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('8888')
  await page.keyboard.press('Enter')
  await expectToSitIn(PASSWORD_ROOM)

  await link('野球场').click()
  await link('最近加入').click()
  const row = page.getByRole('row').filter({ hasText: '熟人局' })
  await row.getByText('当前在房').waitFor()
  await page.getByRole('row').filter({ hasText: '昨晚的车队' }).getByText('已解散', { exact: true }).waitFor()
  await button('复制房号 MMFAN8').click()
  await expect.poll(() => client.desktop.clipboardText()).toBe('MMFAN8')
  await row.getByRole('link', { name: '返回房间' }).click()
  await expectToSitIn(PASSWORD_ROOM)
})

test('a link leads to its room; an unknown code says so, and giving up at the gate leads back', async () => {
  await client.startAgain(['vostrala://room/ZZZZZZ'])
  await page.getByText('没有找到房间 ZZZZZZ').waitFor()
  await link('去野球场').click()

  await client.startAgain(['vostrala://room/MMFAN8'])
  await dialog('输入房间密码').getByRole('button', { name: '取消' }).click()
  await expect.poll(path).toBe('/lobby')

  await client.startAgain(['vostrala://room/hadaa3'])
  await expectToSitIn(OPEN_ROOM)
})

test('a copied boarding code shows its room and brings its password along', async () => {
  await client.desktop.setClipboardText('来玩 [[vsl:MMFAN8:8888]]')
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await dialog('是否加入房间').getByText('房间号 MMFAN8 · 野球场 · 需要密码').waitFor()
  await button('加入房间').click()
  await expectToSitIn(PASSWORD_ROOM)
})

test('a club’s room offers its membership, and a day ticket leads straight in', async () => {
  await client.startAgain(['vostrala://room/ZHMKH2'])
  await dialog('加入俱乐部后即可进房').getByRole('button', { name: '兑换并加入' }).click()
  await expectToSitIn(ROOM_OF_ANOTHER_CLUB)
})

test('while the platform is slow, failing or gone the lobby says so, and it recovers', async () => {
  controls().next.hang('GET /rooms', Infinity)
  await page.reload()
  await page.locator('.lobby').getByText('加载中…').waitFor()
  controls().next.clear()
  await room('熟人局').waitFor()

  controls().next.fail('GET /rooms', { status: 400, message: '列表暂时打不开' }, Infinity)
  await choose('排序方式', '人最多')
  await page.locator('.lobby').getByText('列表暂时打不开').waitFor()
  controls().next.clear()
  await page.locator('.lobby').getByRole('button', { name: '重试' }).click()
  await room('熟人局').waitFor()

  await button('创建房间').click()
  await button('换个随机名称').click()
  await page.getByRole('combobox', { name: '游戏', exact: true }).waitFor()
  controls().down()
  await button('创建并进入').click()
  await dialog('创建房间').getByText('网络连接失败，请检查网络后重试').waitFor()
  controls().up()
  await button('创建并进入').click()
  await expect.poll(path).toMatch('/room/')
})
