import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 240_000 })

const [first, second] = [teammates[0]!, teammates[1]!]
let client: Client
let page: Page
let me: number

const controls = () => client.platform.controls
const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true })
const members = () => page.getByRole('region', { name: /^房间成员/ }).getByRole('listitem')
const online = () => page.getByRole('status').getByText('房间网络已建立').waitFor({ timeout: 60_000 })
const isCoreRunning = () => client.helper!.script.isCoreRunning()

const show = (roomId: number) => page.evaluate(`location.hash = '#/room/${roomId}'`)

async function openRoom(host: number) {
  const { id } = controls().teammates.createRoom(host)
  await show(id)
  return id
}

async function leave(confirmation: string) {
  await button('退出房间').click()
  await dialog('退出房间').getByRole('button', { name: confirmation, exact: true }).click()
}

beforeAll(async () => {
  client = await startClient({ withHelper: true, platform: 'win32' })
  me = client.platform.accounts[0]!.userId
  page = await client.signIn()
})
afterEach(async () => {
  await page.waitForURL(/#\/lobby$/)
  expect(controls().teammates.roomOf(me)).toBeNull()
  expect(isCoreRunning()).toBe(false)
})
afterAll(() => client.stop())

test("a host's evening: a new room, online, a teammate, the lock, an invitation, the game, the settlement", async () => {
  await client.desktop.setSchemeOwner('steam', 'Steam')
  await page.getByRole('link', { name: '野球场', exact: true }).click()
  await button('创建房间').click()
  await dialog('创建房间').getByLabel('房间名').fill('今晚开岛')
  await page.getByRole('combobox', { name: '游戏', exact: true }).click()
  await page.getByRole('option', { name: '群岛争霸' }).click()
  await button('创建并进入').click()
  await page.getByRole('heading', { name: '今晚开岛', level: 1 }).waitFor({ timeout: 60_000 })
  const id = controls().teammates.roomOf(me)!
  await online()
  await page.getByRole('region', { name: '房间网络' }).getByText('127.0.0.1').waitFor()

  controls().teammates.join(id, first.userId)
  await members().getByRole('img', { name: '该玩家到房主的网络：极佳' }).waitFor()
  controls().teammates.setQuality(first.userId, { lossPct: 5 })
  await members().getByRole('img', { name: '该玩家到房主的网络：很差' }).waitFor()
  await button(first.virtualIp).click()
  await expect.poll(() => client.evaluate(({ clipboard }) => clipboard.readText())).toBe(first.virtualIp)

  await button('锁车门').click()
  await page.getByText('车门已锁定').waitFor()
  expect(() => controls().teammates.call(second.userId, `POST /rooms/${id}/join`)).toThrow()

  // The user's own address reaches the list with the first network sample, up to 20 s after the entry.
  await members().getByRole('button', { name: '127.0.0.1' }).waitFor({ timeout: 60_000 })
  for (const width of [1000, 1400]) {
    await page.setViewportSize({ width, height: 760 })
    expect(await findFlaws(page)).toEqual([])
    for (const column of ['.points', '.team', '.address']) {
      const rightEdges = await members()
        .locator(column)
        .evaluateAll((cells) => cells.map((cell) => cell.getBoundingClientRect().right))
      expect(rightEdges).toEqual([rightEdges[0], rightEdges[0]])
    }
  }

  await button('添加玩法标签').press('Enter')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Space')
  await button('保存').press('Enter')
  await button('修改玩法标签').and(page.locator(':focus')).waitFor()

  await button('邀请').click()
  const invitation = page.getByRole('dialog', { name: /邀请/ })
  await invitation.locator('[aria-pressed=false]').first().click()
  await invitation.getByRole('button', { name: /^发送/ }).click()
  await expect
    .poll(() => controls().requests.find(({ path }) => path === `/rooms/${id}/invites`)?.status)
    .toBe(200)
  await invitation.getByRole('button', { name: /^关闭/ }).first().click()

  await button('启动游戏').click()
  await expect.poll(() => client.desktop.opened()).toContain('steam://launch/731180/dialog')

  controls().jumpClock(125 * 60_000)
  await leave('退出并让位')
  // The minutes that the test itself has taken count too.
  await dialog('本局收获')
    .getByText(/在线 2 小时 [5-9] 分钟/)
    .waitFor()
  await dialog('本局收获').getByText('知道了').click()
})

test('somebody who was kicked is out of the network, and can come back; so can somebody who has just left', async () => {
  const id = await openRoom(first.userId)
  await online()
  controls().teammates.kick(id, me)
  await page.getByText('进房之后才能看到完整的成员名单').waitFor()
  await expect.poll(isCoreRunning).toBe(false)

  await button('进入房间').click()
  await online()
  await expect.poll(() => members().count()).toBe(2)
  await leave('退出房间')

  await page.waitForURL(/#\/lobby$/)
  await show(id)
  await online()
  await leave('退出房间')
})

test('a failed lease heals by itself; when the host leaves, the room passes on', async () => {
  const leaseRoute = /\/net\/lease$/
  controls().next.fail('POST /rooms/{id}/net/lease', { status: 503 })
  const id = await openRoom(second.userId)
  await online()
  const leases = controls().requests.filter(
    ({ path }) => path.startsWith(`/rooms/${id}/`) && leaseRoute.test(path),
  )
  expect(leases.map(({ status }) => status)).toEqual([503, 200])

  expect(await button('锁车门').count()).toBe(0)
  controls().teammates.leave(second.userId)
  await button('锁车门').waitFor()
  await button('离开的人').click()
  await dialog('已离开的成员').getByRole('listitem').waitFor()
  await page.keyboard.press('Escape')
  await leave('退出房间')
})
