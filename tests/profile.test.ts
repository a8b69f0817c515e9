import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates } from '../dev/platform'
import { drawPng } from '../dev/platform/pictures/png'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 180_000 })

let client: Client
let page: Page

const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true })
const openProfile = () => page.getByRole('link', { name: '个人中心' }).click()

beforeAll(async () => {
  client = await startClient({ withHelper: true, platform: 'win32' })
  page = await client.signIn()
  await page.setViewportSize({ width: 1400, height: 820 })
})
afterAll(() => client.stop())

test('a new name and face show in the room and in the chat, and a server that hangs keeps nobody signed in', async () => {
  const { controls, accounts } = client.platform
  const { id } = controls.teammates.createRoom(teammates[0]!.userId)
  await page.evaluate(`location.hash = '#/room/${id}'`)
  const me = page
    .getByRole('region', { name: /^房间成员/ })
    .getByRole('listitem')
    .filter({ hasText: '我' })
  await me.waitFor()
  await page.getByPlaceholder(/的房间（/).click()
  await page.keyboard.type('今晚见')
  await page.keyboard.press('Enter')
  const faces = { room: me.locator('.player-avatar img'), chat: page.locator('.message.mine img').last() }

  await openProfile()
  await button('修改昵称').click()
  await page.getByLabel('昵称', { exact: true }).fill(' 灯塔守夜人 ')
  await page.keyboard.press('Enter')
  await dialog('修改昵称').waitFor({ state: 'detached' })
  await button('更换头像').click()
  await button('Octopus').click()
  await dialog('选择头像').waitFor({ state: 'detached' })
  await expect.poll(() => faces.chat.getAttribute('src')).toMatch(/octopus/)
  expect(await findFlaws(page)).toEqual([])

  await button('更换头像').click()
  const picture = { name: '头像.png', mimeType: 'image/png', buffer: drawPng('face', 320, 200) }
  await page.locator('input[type=file][accept*=avif]').setInputFiles(picture)
  await button('确认裁剪').click()
  await dialog('选择头像').waitFor({ state: 'detached' })
  await expect.poll(() => faces.chat.getAttribute('src')).toContain('/media/uploads/')
  await page.evaluate(`location.hash = '#/room/${id}'`)
  await me.getByText('灯塔守夜人').waitFor()
  expect(await faces.room.getAttribute('src')).toBe(await faces.chat.getAttribute('src'))

  await openProfile()
  await button('退出登录 / 切换账号').click()
  controls.next.hang('POST /rooms/{id}/leave')
  controls.next.hang('DELETE /auth/client-online')
  const askedAt = performance.now()
  await button('退出房间并登出').click()
  await page.getByRole('heading', { name: '选择账号' }).waitFor()
  expect(await button('灯塔守夜人').count()).toBe(1)
  // The sign-out must not wait for its two requests, each of which could hang for half a minute.
  expect(performance.now() - askedAt).toBeLessThan(20_000)
  await expect.poll(() => client.helper!.script.isCoreRunning()).toBe(false)
  controls.next.clear()
  await expect.poll(() => controls.teammates.roomOf(accounts[0]!.userId)).toBeNull()
})
