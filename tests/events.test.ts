import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { decodePng } from '../dev/shell/png'
import { startClient, type Client } from './client'

let client: Client
let page: Page
beforeEach(async () => {
  client = await startClient()
  page = await client.signIn()
})
afterEach(() => client.stop())

const title = (name: string) => page.getByRole('heading', { level: 1, name })

test('after signing in a user looks through the events, takes a poster along and opens an event', async () => {
  await title('方块冬季杯').waitFor()
  await page.getByRole('navigation', { name: '近期活动' }).getByText('群岛夜航联赛').click()
  await title('群岛夜航联赛').waitFor()

  const navigation = page.getByRole('navigation', { name: '主导航' })
  await page
    .getByRole('button', { name: '隐藏界面，查看完整头图' })
    .click({ position: { x: 300, y: 200 }, force: true })
  await navigation.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: '导出海报' }).click()
  const file = path.join(client.folder, '海报.png')
  // These notices are shown for four seconds only, so the wait for them starts before the action.
  await Promise.all([page.getByText('海报已导出').waitFor(), client.desktop.answerDialog(file)])
  const { width, height } = decodePng(await readFile(file))!
  await Promise.all([
    page.getByText('海报已复制，可直接粘贴').waitFor(),
    page.getByRole('button', { name: '复制海报' }).click(),
  ])
  expect(await client.desktop.clipboardImage()).toEqual({ width, height })

  await page.keyboard.press('Escape')
  await navigation.waitFor()
  await page.locator('.event-detail .actions a').click()
  await page.waitForURL(/#\/events\/isles-night-league$/)
})

test('in a narrow window a finger turns the events over', async () => {
  // With reduced motion, the events don't change by themselves, so only the finger can turn them.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.setViewportSize({ width: 380, height: 700 })
  await title('方块冬季杯').waitFor()
  const browser = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', x?: number) =>
    browser.send('Input.dispatchTouchEvent', { type, touchPoints: x ? [{ x, y: 240 }] : [] })
  await touch('touchStart', 300)
  for (const x of [260, 200, 140]) await touch('touchMove', x)
  await touch('touchEnd')
  await title('群岛夜航联赛').waitFor()
  expect(await page.getByRole('button', { name: '导出海报' }).count()).toBe(0)
})
