import type { Page } from 'playwright-core'
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates } from '../dev/platform'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { createSeat, type Room } from '../dev/platform/world/rooms'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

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

/** Opens a room for the current test. One teammate sits in all these rooms: there are more rooms than teammates. */
function openRoom(part: Partial<Room>) {
  const { userId } = teammates.at(-1)!
  const seats = [createSeat(userId, Date.now())]
  const opened = controls().teammates.createRoom(teammates[1]!.userId, {
    host_user_id: userId,
    seats,
    ...part,
  })
  onTestFinished(() => controls().rooms.close(opened.id))
  return opened
}

/** Holds back the route's requests until `press` has clicked. Otherwise, the client could succeed before the click. */
async function holdBack(route: string, press: () => Promise<void>) {
  controls().next.clear()
  controls().next.hang(route, Infinity)
  await press()
  controls().next.clear()
}

async function resizeForTest(width: number) {
  await page.setViewportSize({ width, height: 700 })
  onTestFinished(() => page.setViewportSize({ width: 1280, height: 800 }))
}

async function startAs(account: number) {
  await client?.stop()
  client = await startClient({ withHelper: true })
  page = await client.signIn(client.platform.accounts[account])
  me = client.platform.accounts[account]!.userId
}

beforeAll(() => startAs(0))
afterAll(() => client.stop())

/** Each test starts in the lobby, on a fresh page. */
beforeEach(async () => {
  controls().next.clear()
  // Without this, the dialog that asks for a rating of the last room would cover the lobby.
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
  // The seeded rooms must stay for the next test. In other rooms the user may be the host, who can't be kicked.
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
  const lease = 'POST /rooms/{id}/net/lease'
  controls().next.fail(lease, { status: 503 }, Infinity)
  await page.keyboard.press('Enter')
  await form.getByText('服务暂时不可用').waitFor()
  const created = seat()!
  await holdBack(lease, () => button('继续进入房间').click())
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

test('a copied boarding code shows its room, wherever the cursor stands, and brings its password along', async () => {
  await page.getByRole('searchbox', { name: '搜索房间' }).fill('开黑')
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
  await holdBack('GET /rooms', () => page.locator('.lobby').getByRole('button', { name: '重试' }).click())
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

test('the title bar can be read over the lobby’s pictures in the light theme', async () => {
  await page.evaluate(() => window.vostrala.prefs.set({ theme: 'light' }))
  await page.reload()
  await room('熟人局').waitFor()
  await page.locator('.hero').evaluate((hero) => hero.scrollIntoView())
  expect(await findFlaws(page)).toEqual([])
})

test('player counts and a game’s tags that come late leave the rooms in their place', async () => {
  const distance = () =>
    page.locator('.lobby').evaluate((lobby) => {
      const [search, rooms] = ['input', '.rooms'].map((part) => lobby.querySelector(part)!)
      return rooms!.getBoundingClientRect().top - search!.getBoundingClientRect().top
    })
  const { next } = controls()
  next.hang('GET /rooms/stats', Infinity)
  await page.reload()
  await room('熟人局').waitFor()
  await page.getByRole('button', { name: /^方块纪元 ?–$/ }).waitFor()
  const withoutCounts = await distance()
  next.clear()
  await page.getByText(/当前在线 \d+ 人/).waitFor()
  expect(await distance()).toBe(withoutCounts)

  next.hang('GET /game-tags', Infinity)
  await choose('按游戏筛选', '方块纪元')
  await expect.poll(titles).toEqual(['新档第一天，来砍树', '熟人局'])
  const withoutTags = await distance()
  next.clear()
  await button('红石').waitFor()
  expect(await distance()).toBe(withoutTags)
})

test('a title that a narrow window shows whole can be read beside the social layer too', async () => {
  const title = '今晚通宵打末影龙，缺两个会红石的老手来'
  openRoom({ title })
  const isWhole = () =>
    room(title)
      .getByRole('heading')
      .evaluate((heading) => {
        const words = document.createRange()
        words.selectNodeContents(heading)
        return (
          words.getBoundingClientRect().bottom <= heading.getBoundingClientRect().bottom + 1 &&
          heading.scrollWidth <= heading.clientWidth
        )
      })
  for (const layout of ['方块布局', '列表布局']) {
    await button(layout).click()
    for (const width of [480, 960, 1150, 1280]) {
      await resizeForTest(width)
      await expect.poll(isWhole).toBe(true)
    }
  }
})

test('long lists come in pages, a page that fails says so, and the last room can be reached', async () => {
  // The list layout is used because fifty blurred covers are slow to draw on a machine without a graphics card.
  await button('列表布局').click()
  for (let count = 1; count <= 45; count += 1) openRoom({ title: `${count} 号车` })
  await page.reload()
  // The size is set after the reload, because the reload may reset it to that of the window.
  await resizeForTest(380)
  await expect.poll(titles).toHaveLength(50)
  const firstPage = await titles()

  controls().next.fail('GET /rooms', { status: 400, message: '列表暂时打不开' }, Infinity)
  await button('下一页').click()
  await page.locator('.lobby').getByText('列表暂时打不开').waitFor()
  await page.getByText('第 2 页 · 共 2 页').waitFor()
  await holdBack('GET /rooms', () => page.locator('.lobby').getByRole('button', { name: '重试' }).click())
  await expect.poll(titles).not.toEqual([])
  expect((await titles()).filter((title) => firstPage.includes(title))).toEqual([])
  expect(await button('下一页').isDisabled()).toBe(true)

  await button('上一页').click()
  // During a search there are no page buttons, so that a room is the last thing on the page.
  await page.getByRole('searchbox').fill('号车')
  async function spaceBelowLast() {
    await page.locator('.lobby').evaluate((lobby) => lobby.scrollTo({ top: lobby.scrollHeight }))
    const last = (await page.locator('.room').last().boundingBox())!
    const social = (await page.getByRole('button', { name: '打开社交' }).boundingBox())!
    return social.y - (last.y + last.height)
  }
  // The space is measured again until it is right, because the search results may not have arrived yet.
  await expect.poll(spaceBelowLast).toBeGreaterThan(0)
})

test('a room that was left with its server running is dismissed from the recent rooms’ second page', async () => {
  const visited = (hours: number) => {
    const at = new Date(Date.now() + hours * 3_600_000).toISOString()
    return [{ user_id: me, kicked: false, banned: false, joined_at: at, left_at: at }]
  }
  openRoom({ title: '我的服', mode: 'cloud', host_user_id: me, departures: visited(1) })
  for (let count = 0; count < 5; count += 1) openRoom({ departures: visited(2) })
  await resizeForTest(380)
  await link('最近加入').click()
  await button('第 2 页').click()
  await page.getByText(/^第 6–/).waitFor()
  expect(await page.locator('.page').evaluate(({ scrollTop }) => scrollTop)).toBe(0)

  const row = page.getByRole('row').filter({ hasText: '我的服' })
  await row.getByRole('button', { name: '解散房间' }).click()
  const confirm = dialog('解散房间').getByRole('button', { name: '解散房间' })
  controls().next.fail('POST /rooms/{id}/dismiss', { status: 503 })
  await confirm.click()
  await dialog('解散房间').getByText('服务暂时不可用').waitFor()
  await confirm.click()
  await row.getByText('已解散', { exact: true }).waitFor()
  await dialog('解散房间').waitFor({ state: 'detached' })
  expect(await row.getByRole('link').count()).toBe(0)
})

describe('a steward without any membership', () => {
  beforeAll(() => startAs(3))

  const passwordField = () => page.getByLabel('房间密码', { exact: true })

  test('enters their club’s full password room after confirming it, and may turn back before', async () => {
    const { id, code } = openRoom({ title: '自家车', club_id: FIRST_CLUB, password: '1234', max_players: 2 })
    await client.startAgain([`vostrala://room/${code}`])
    await passwordField().fill('12')
    await button('跳过密码').click()
    await page.getByText('加入「自家车」？房间已满，将使用俱乐部管理权限跳过密码并加入。').waitFor()
    await button('取消').click()
    expect(await passwordField().inputValue()).toBe('12')

    await button('跳过密码').click()
    controls().next.fail('POST /rooms/{id}/join', { status: 503 })
    await button('确认加入').click()
    await dialog('确认加入房间').getByText('服务暂时不可用').waitFor()
    await button('确认加入').click()
    await expectToSitIn(id)
  })

  test('pays for another club, corrects the password that came with the code, and is in', async () => {
    const { id, code } = openRoom({ club_id: FIRST_CLUB + 1, password: '1234' })
    await page.evaluate((to) => (location.hash = to), `/join/${code}?pwd=9999`)
    await expect.poll(() => page.locator('dialog .club-avatar').innerHTML()).toContain('周')
    await button('测试支付').click()
    await button('去支付').click()
    await button('确认测试付款').click()
    await page.getByText('会员已生效，请重新输入房间密码。').waitFor()
    await passwordField().fill('1234')
    await button('上车').click()
    await expectToSitIn(id)
  })
})
