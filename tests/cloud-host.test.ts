import type { CloudHostList } from '@vostrala/api/records/cloud-hosts'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { startClient, type Client } from './client'

// These tests follow one cloud host step by step. Each test goes on where the previous one has ended.

let client: Client
let page: Page

const panel = () => page.getByRole('region', { name: '云主机', exact: true })
const creation = () => page.getByRole('dialog', { name: '创建云主机' })
const button = (name: string | RegExp) => panel().getByRole('button', { name, exact: true })
const requests = (route: string) =>
  client.platform.controls.requests.filter(({ method, path }) => `${method} ${path}`.startsWith(route))
const isInSight = (locator: Locator) =>
  locator.evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  })

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  // The client offers a cloud host by itself only to a user who has none yet.
  client.platform.controls.teammates.call(client.platform.accounts[0]!.userId, 'DELETE /cloud-hosts/3002')
  page = await client.signIn()
  await page.emulateMedia({ reducedMotion: 'reduce' })
})
afterAll(() => client.stop())

test('a new cloud room offers its host a server', { timeout: 120_000 }, async () => {
  await page.getByRole('link', { name: '野球场' }).click()
  await page.getByRole('button', { name: '创建房间' }).first().click()
  await page.getByLabel('房间名').fill('云上生存')
  await page.getByRole('tab', { name: '云主机' }).click()
  await page.getByRole('button', { name: '创建并进入' }).click()
  // The room, its network and the scripts of three views must load first, which takes long on a busy machine.
  await creation().getByRole('radio', { name: '原版', checked: true }).waitFor({ timeout: 75_000 })
})

test('a modpack’s versions and failures show where the user looks', async () => {
  const dialog = creation()
  await dialog.getByRole('button', { name: 'Minecraft 整合包' }).click()
  await dialog.getByRole('button', { name: '空岛余晖' }).click()
  await expect.poll(() => isInSight(dialog.getByText('源贴'))).toBe(true)
  // When the versions have arrived, other servers can be chosen.
  await dialog.getByText('正在加载版本…').waitFor({ state: 'detached' })

  client.platform.controls.next.fail('GET /cloud-hosts/modpacks', { status: 503 })
  await dialog.getByRole('radio').last().scrollIntoViewIfNeeded()
  await dialog.getByRole('button', { name: '加载更多' }).click()
  await expect.poll(() => isInSight(dialog.getByRole('alert'))).toBe(true)
})

test('a modpack moves the choice to a server that runs it', async () => {
  const dialog = creation()
  await dialog.getByRole('button', { name: '加载更多' }).click()
  await dialog.getByRole('button', { name: '齿轮之城' }).click()
  await dialog.getByText('已按所选整合包自动对齐为 FABRIC / 1.20.1。').waitFor()
  await dialog.getByRole('combobox', { name: '版本' }).first().click()
  await dialog.getByRole('option', { name: '[1.19.2] 2.0-fabric' }).click()
  // Enter in the search must not submit the form around it.
  await dialog.getByPlaceholder('搜索整合包').press('Enter')
  expect(await findFlaws(page)).toEqual([])
  expect(requests('POST /cloud-hosts')).toEqual([])
})

test('the host is made, at the second try, and bound to the room', async () => {
  const dialog = creation()
  client.platform.controls.next.fail('POST /cloud-hosts', { status: 503, message: '机房暂时没有空位' })
  await dialog.getByRole('button', { name: '创建', exact: true }).click()
  await dialog.getByText('机房暂时没有空位').waitFor()
  await dialog.getByRole('button', { name: '创建', exact: true }).click()
  await panel().getByText('创建中 · 预计在30秒内完成创建').waitFor()
  expect(requests('POST /cloud-hosts').at(-1)?.body).toMatchObject({
    egg_type_id: 33,
    modpack: { pack_name: '齿轮之城', loader: 'fabric', game_version: '1.19.2' },
  })
})

test('once it is ready it shows its status, its address and its panel', async () => {
  const { jumpClock, teammates } = client.platform.controls
  const me = client.platform.accounts[0]!.userId
  jumpClock(10_000)
  // Binding the host again makes the platform announce that it is ready. Outside tests, the platform does so by itself.
  const { items } = teammates.call(me, 'GET /cloud-hosts') as CloudHostList
  teammates.call(me, `POST /rooms/${teammates.roomOf(me)}/cloud-host`, { cloud_host_id: items[0]!.id })
  await panel().getByText('欢迎回来').waitFor()
  await button(/^连接地址/).click()
  await expect.poll(() => client.desktop.clipboardText()).toMatch(/^10\.126\.126\.\d+:25565$/)

  await button('管理').click()
  await (await client.page('/hosts/')).getByText('运行中').waitFor()
})

test('it is unbound and deleted; a delete that fails says so and keeps it', async () => {
  await button('取消绑定云主机').click()
  await button('使用').waitFor()
  await button('删除云主机').click()
  const question = page.getByRole('dialog', { name: '删除云主机' })
  client.platform.controls.next.fail('DELETE /cloud-hosts/{id}', { status: 409, message: '主机正在备份' })
  await question.getByRole('button', { name: '删除' }).click()
  await question.getByText('主机正在备份').waitFor()

  await question.getByRole('button', { name: '删除' }).click()
  await panel().getByText('0 / 2').waitFor()
  expect(await panel().getByText('齿轮之城').count()).toBe(0)
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
})
