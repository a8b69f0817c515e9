import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

let client: Client
let page: Page

beforeEach(async () => {
  client = await startClient()
  page = await client.signIn()
})
afterEach(() => client.stop())

const controls = () => client.platform.controls
const userId = () => client.platform.accounts[0]!.userId
const button = (name: string) => page.getByRole('button', { name, exact: true })
const go = (path: string) => page.evaluate((to) => void (location.hash = to), path)

test('who writes in a dialog keeps it, whatever is pressed beside it or happens meanwhile', async () => {
  await vi.waitFor(() => expect(controls().isConnected(userId())).toBe(true), 15_000)
  await go('/profile')
  await button('上传诊断信息').click()
  const form = page.getByRole('dialog', { name: '上传诊断信息' })
  const description = form.getByLabel('问题说明')
  await description.fill('搜不到房间')

  await page.mouse.click(5, 300)
  await page.keyboard.press('Escape')
  controls().push(userId(), { type: 'push.gathering.host', room_id: 7 })
  await button('进入房间').click()
  await page.getByText('你的组局已开房，请先完成正在填写的内容').waitFor()
  await client.startAgain(['vostrala://event/spring-cup'])
  await page.getByText('你刚打开了一个活动的链接').waitFor()
  expect(await description.inputValue()).toBe('搜不到房间')
  expect(page.url()).toContain('#/profile')

  await form.getByRole('button', { name: '关闭上传诊断信息' }).click()
  await button('去看看').click()
  await page.waitForURL('**#/events/spring-cup')
  await button('进入房间').click()
  await page.waitForURL('**#/room/7')
  await expect.poll(() => page.getByText(/你的组局已开房|你刚打开了/).count()).toBe(0)
})

test('a room that opens takes no open menu, no place on the page, and no words that the cursor has left', async () => {
  await vi.waitFor(() => expect(controls().isConnected(userId())).toBe(true), 15_000)
  await go('/lobby')
  await page.locator('article').first().waitFor()
  const lobby = page.locator('.lobby')
  await lobby.evaluate((element) => element.scrollTo(0, 60))
  await page.getByRole('combobox', { name: '按游戏筛选' }).click()
  const menu = page.getByRole('listbox')
  await menu.waitFor()
  controls().push(userId(), { type: 'push.gathering.host', room_id: 7 })
  await page.getByText('你的组局已开房').waitFor()
  // Once the pointer has left the button, the notice pushes the content down, and the page scrolls to make up for it.
  await page.mouse.move(5, 300)
  await expect.poll(() => lobby.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(60)
  expect(await menu.count()).toBe(1)
  await page.keyboard.press('Escape')
  const search = page.getByRole('searchbox', { name: '搜索房间' })
  await search.fill('开黑')
  await page.locator('.frame-notice').getByRole('button', { name: '关闭提示' }).click()
  await page.keyboard.type('一下')
  expect(await search.inputValue()).toBe('开黑一下')

  await go('/support')
  await page.getByRole('tab', { name: '联系客服' }).click()
  await page.getByLabel('一句话说明').fill('搜不到房间')
  await page.getByRole('heading', { name: '帮助与客服' }).click()
  await client.startAgain(['vostrala://event/spring-cup'])
  await page.getByText('你刚打开了一个活动的链接').waitFor()
  expect(page.url()).toContain('#/support')
})

test('a notice moves nothing from under the pointer, nor from where it is going', async () => {
  await vi.waitFor(() => expect(controls().isConnected(userId())).toBe(true), 15_000)
  // This notice must be there first, because it would move the page, too.
  await page.getByText('方块冬季杯开始报名').waitFor()
  await go('/lobby')
  const rooms = page.locator('article')
  const join = rooms.getByText('加入', { exact: true }).first()
  await join.hover()
  const place = async () => {
    await page.evaluate(() => new Promise((resolve) => setTimeout(() => requestAnimationFrame(resolve))))
    return (await join.boundingBox())!.y
  }
  const before = await place()
  controls().push(userId(), { type: 'push.event.reminder', title: '春季杯' })
  await page.getByText('「春季杯」一小时后开赛').waitFor()
  expect(await place()).toBe(before)
  // The pointer is now on its way to another room's button, so the page must still not move.
  await rooms.getByRole('heading').nth(1).hover()
  expect(await place()).toBe(before)
  await page.mouse.move(5, 300)
  await expect.poll(place).toBeGreaterThan(before)
})

test('who hosts a gathering hears of its room although it opened while they were cut off', async () => {
  await vi.waitFor(() => expect(controls().isConnected(userId())).toBe(true), 15_000)
  controls().refuseSockets(true)
  controls().closeSocket(userId(), 1012)
  const { planGathering, startGathering } = controls().clubs
  const room = startGathering(planGathering(FIRST_CLUB, userId()))
  controls().refuseSockets(false)
  await button('进入房间').click()
  await page.waitForURL(`**#/room/${room}`)
})

test('in a narrow window a chat over the page stays until the user goes to another page, and then gives way', async () => {
  await vi.waitFor(() => expect(controls().isConnected(userId())).toBe(true), 15_000)
  await page.setViewportSize({ width: 480, height: 800 })
  await button('打开社交').click()
  controls().push(userId(), { type: 'push.gathering.host', room_id: 7 })
  await button('进入房间').click()
  await page.waitForURL('**#/room/7')
  await button('返回大厅').click()

  await button('打开社交').click()
  await button('返回主界面').waitFor()
  await client.startAgain(['vostrala://event/spring-cup'])
  await page.waitForURL('**#/events/spring-cup')
  await page.getByRole('link', { name: '俱乐部', exact: true }).click()
  await page.waitForURL('**#/clubs*')
})

test('a code on the clipboard waits until a dialog is closed', async () => {
  await go('/profile')
  await button('上传诊断信息').click()
  await client.desktop.setClipboardText('来玩 [[vsl:MMFAN8:8888]]')
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  const question = page.getByRole('dialog', { name: '是否加入房间' })
  await button('关闭上传诊断信息').click()
  await question.waitFor()
})

test('after a failure the keyboard goes on where it was, in a form and in a question', async () => {
  await go('/lobby')
  await button('创建房间').click()
  const title = page.getByRole('dialog', { name: '创建房间' }).getByLabel('房间名', { exact: true })
  await title.fill('今晚开黑')
  // This button is enabled once the games are loaded. Before that, Enter doesn't send the form.
  await page.getByRole('button', { name: '创建并进入', disabled: false }).waitFor()
  controls().next.fail('POST /rooms', { status: 503 })
  await title.press('Enter')
  await page.getByRole('alert').getByText('服务暂时不可用').waitFor()
  await expect.poll(() => title.evaluate((field) => field === document.activeElement)).toBe(true)
  await button('取消').click()

  await page.getByRole('button', { name: /^好友/ }).click()
  await page.locator('.friend-row').first().getByRole('button', { name: '删除好友' }).click()
  controls().next.fail('DELETE /friends/{userID}', { status: 400, message: '现在不行' })
  const confirm = page.getByRole('dialog', { name: '删除好友' }).getByRole('button', { name: '删除' })
  await confirm.press('Enter')
  await page.getByRole('alert').getByText('现在不行').waitFor()
  await expect.poll(() => confirm.evaluate((control) => control === document.activeElement)).toBe(true)
})

test('the keyboard goes on in the page when the control it was at has gone with a page or a dialog', async () => {
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)
  await page.getByRole('link', { name: '立即报名' }).press('Enter')
  await expect.poll(focused).toBe('活动详情')

  // After a click into the page, the keyboard scrolls this page.
  await page.getByText('可粘贴到 QQ 群').click()
  await page.keyboard.press('End')
  const below = () =>
    page.locator('main .page').evaluate((pane) => pane.scrollHeight - pane.clientHeight - pane.scrollTop)
  await expect.poll(below).toBeLessThan(2)

  await button('立即报名').press('Enter')
  const name = page.getByLabel('游戏昵称')
  await name.fill('小满')
  await name.press('Enter')
  await button('取消报名').waitFor()
  await expect.poll(focused).toBe('活动详情')
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain('返回活动列表')
})

test('Tab reaches the composer before the messages, however many there are', async () => {
  await button('返回列表').focus()
  for (let stop = 0; stop < 3; stop += 1) await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement?.localName)).toBe('textarea')
})
