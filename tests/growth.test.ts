import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { decodePng } from '../dev/shell/png'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

let client: Client
let page: Page

const open = (address: string) => page.evaluate((hash) => void (location.hash = hash), address)
const button = (name: string) => page.getByRole('button', { name, exact: true })

beforeAll(async () => {
  client = await startClient()
  page = await client.signIn()
  await page.evaluate(() => window.vostrala.prefs.set({ theme: 'auto' }))
  await page.reload()
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
  await page.setViewportSize({ width: 1400, height: 1000 })
})
afterAll(() => client.stop())

test('the titles that are worn stand beside the name in the chat, and on the player’s card', async () => {
  const spoken = page.locator('.message.mine .player-title').first()
  await open('#/growth')
  for (const title of ['山海牌局活地图', '星港殖民活地图', '群岛争霸老炮'])
    await button(`${title}，点击取消展示`).click()
  await spoken.getByText('周赛冠军').waitFor()
  await button('群岛争霸老炮，点击展示').press('Enter')
  await spoken.getByText('群岛争霸老炮').waitFor()

  await page.locator('.message.mine .message-avatar').first().click()
  const worn = page.locator('.player-profile-card .medal-badge')
  await expect.poll(() => worn.allTextContents()).toEqual(['群岛争霸老炮', '周赛冠军'])
  await page.keyboard.press('Escape')
})

/** Returns which share of the board's pixels on the page is missing near the same place in the saved picture. */
async function missing(file: string) {
  const { x, y, width } = (await page.locator('.board').boundingBox())!
  const clip = { x, y, width, height: 1000 - y, scale: 2 }
  const screen = await page.context().newCDPSession(page)
  const { data } = await screen.send('Page.captureScreenshot', { clip })
  const shown = decodePng(Buffer.from(data, 'base64'))!
  const saved = decodePng(await readFile(file))!

  const isThere = (column: number, line: number) => {
    const one = (line * shown.width + column) * 4
    // If the board's position isn't a whole pixel, the picture is shifted by half a pixel, so neighbours count, too.
    return [0, 1, -1, 2, -2].some((down) =>
      [0, 1, -1].some((aside) => {
        const other = ((line + down) * saved.width + column + aside) * 4
        return [0, 1, 2].every(
          (part) => Math.abs(saved.pixels[other + part]! - shown.pixels[one + part]!) < 40,
        )
      }),
    )
  }
  let looked = 0
  let lost = 0
  for (let line = 4; line < shown.height - 4; line += 3)
    for (let column = 4; column < shown.width - 4; column += 3) {
      looked += 1
      if (!isThere(column, line)) lost += 1
    }
  return lost / looked
}

/** Saves the picture as `file`, and returns the name that the save dialog has proposed. */
async function savePicture(file: string, start = () => button('导出图片').click()) {
  await start()
  await expect.poll(() => client.desktop.dialogs(), { timeout: 60_000 }).toHaveLength(1)
  const [dialog] = await client.desktop.dialogs()
  await client.desktop.answerDialog(file)
  await expect.poll(() => button('导出图片').isEnabled()).toBe(true)
  return path.basename(dialog!.path!)
}

test('the saved picture shows the board as it stands on the page, words, faces and titles', async () => {
  await open('#/leaderboard')
  await page.locator('.board').waitFor()
  const file = path.join(client.folder, 'board.png')
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme })
    await savePicture(file)
    // If the words or the pictures were missing, this share would be 0.04.
    expect(await missing(file)).toBeLessThan(0.005)
  }
})

test('a name of any length can be read, and one with any characters is no obstacle to the picture', async () => {
  await open('#/leaderboard')
  const name = page.locator('.board .name').last()
  await name.evaluate((element) => element.append(`\u0001${'长'.repeat(200)}`))
  await expect.poll(() => name.getAttribute('title')).toContain('长'.repeat(200))
  await savePicture(path.join(client.folder, 'named.png'))
})

test('a picture that can’t be fetched is left out, and a file that can’t be written is told', async () => {
  const { next } = client.platform.controls
  const choose = async (select: string, option: string) => {
    await page.getByRole('combobox', { name: select }).click()
    await page.getByRole('option', { name: option }).click()
  }
  await open('#/leaderboard')
  await choose('按游戏筛选', '群岛争霸')
  await choose('按俱乐部筛选', '萤火联机社 内部')
  await expect.poll(() => button('导出图片').isEnabled()).toBe(true)
  next.fail('GET /media/pictures/{kind}/{name}.svg', { status: 500 }, 1000)
  const today = new Date().toISOString().slice(0, 10)
  const alert = page.locator('.page').getByRole('alert')
  expect(await savePicture(path.join(client.folder, 'no folder', 'board.png'))).toBe(
    `沃斯拉排行榜-本月-群岛争霸-萤火联机社-${today}.png`,
  )
  expect(await alert.textContent()).toBe('图片保存失败，请换个位置再试')
  const file = path.join(client.folder, 'bare.png')
  await savePicture(file, () => page.keyboard.press('Enter'))
  next.clear()
  expect(await alert.count()).toBe(0)
  expect(await missing(file)).toBeGreaterThan(0.005)
})

test.each(['#/growth', '#/leaderboard'])('%s is sound at every width, in both themes', async (address) => {
  await open(address)
  await page.locator('.overview, .board').waitFor()
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme })
    for (const width of [380, 960, 1400]) {
      await page.setViewportSize({ width, height: 1000 })
      expect(await findFlaws(page), `${colorScheme} ${width}`).toEqual([])
    }
  }
})
