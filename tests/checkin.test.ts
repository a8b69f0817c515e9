import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { chinaDay } from '../dev/platform/world/clock'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

let client: Client
let page: Page

const button = (name: string) => page.getByRole('button', { name, exact: true })
const see = (text: string | RegExp) => page.locator('.chat-panel').getByText(text).last().waitFor()
const balance = () => client.platform.controls.commerce.ticketBalance(client.platform.accounts[0]!.userId)

beforeAll(async () => {
  client = await startClient()
  page = await client.signIn()
  await page.setViewportSize({ width: 1400, height: 820 })
  if (await button('展开完整社交层').isVisible()) await button('展开完整社交层').click()
  await page.getByRole('navigation', { name: '社交导航' }).getByRole('button', { name: /^管家/ }).click()
  // The tab opens the latest conversation by itself, so the test has to return to the list.
  await button('返回列表').click()
  await page.locator('.conversation-row', { hasText: '萤火联机社' }).first().click()
})
afterAll(() => client?.stop())

test('a check-in from its card completes two campaigns, whose prizes arrive', async () => {
  const before = balance()
  await see('今天的签到还没完成')
  await page.getByRole('combobox', { name: '切换签到进度项目' }).click()
  await page.getByRole('option', { name: /三连签到领披风/ }).click()
  await see('2 / 3 天')

  await button('立即签到').click()
  await see('签到成功！')
  await see('2 张日卡 · 已到账')
  await see('今天也打卡成功啦')
  expect(await button('今日已签到').isDisabled()).toBe(true)
  // The check-in may also have reached a milestone of the month, which brings more tickets.
  expect(balance() - before).toBeGreaterThanOrEqual(2)

  await button('查看奖励').click()
  const prize = page.getByRole('dialog', { name: '萤火披风兑换码' })
  await prize.getByRole('button', { name: '确认领取' }).click()
  // The text "已复制" is shown for two seconds only, so the wait for it starts before the click.
  await Promise.all([
    prize.getByText('已复制').waitFor(),
    prize.getByRole('button', { name: '复制内容' }).click(),
  ])
  expect(await client.evaluate(({ clipboard }) => clipboard.readText())).toContain('FIRE-2024-CAPE')
  await prize.getByRole('link').click()
  await expect.poll(async () => JSON.stringify(await client.desktop.opened())).toContain('vostrala.com/cape')
  await button('关闭奖励内容').click()
  await button('已确认领取').waitFor()

  await button('签到详情').click()
  const details = page.getByRole('dialog', { name: '萤火联机社 · 签到详情' })
  await details.getByText('奖励已到账').waitFor()
  expect(await details.locator('[aria-current=date]').getAttribute('aria-label')).toMatch(/已签到$/)
  expect(await findFlaws(page)).toEqual([])
  await page.keyboard.press('Escape')
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('签到详情')
})

test('the card that was left open shows the next day when the user comes back', async () => {
  client.platform.controls.jumpClock(86_400_000)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await button('立即签到').click()
  await see('已连续签到 4 天')
})

test('the card knows of a check-in on the phone', async () => {
  const { chat, jumpClock } = client.platform.controls
  const me = client.platform.accounts[0]!.userId
  jumpClock(86_400_000)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  const today = button('立即签到')
  const expected_day = chinaDay(Date.now() + 2 * 86_400_000)
  await page.locator('.checkin-message time').getByText(expected_day).first().waitFor()
  await today.waitFor()
  chat.say(me, chat.ofService(FIRST_CLUB, me), { kind: 'checkin', payload: { expected_day } })
  await today.waitFor({ state: 'detached' })
})
