import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'
import { holdClock } from './clock'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

const host = teammates[0]!.userId
let client: Client
let page: Page
let clock: Awaited<ReturnType<typeof holdClock>>
let me: number
let room: number

const controls = () => client.platform.controls
const button = (name: string) => page.getByRole('button', { name, exact: true })
const link = (name: string) => page.getByRole('link', { name, exact: true })
const wayBack = (label: string) => page.locator('.return-to-room', { hasText: label }).waitFor()
const question = () => page.getByRole('dialog', { name: '退出房间' })
const isCoreRunning = () => client.helper!.script.isCoreRunning()
const calls = (action: string) =>
  controls().requests.filter(({ path }) => path === `/rooms/${room}/${action}`).length

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  me = client.platform.accounts[0]!.userId
  page = await client.signIn()
  clock = await holdClock(client)
})
afterAll(() => client.stop())

async function leave() {
  await button('退出房间').click()
  await question().getByRole('button', { name: '退出房间' }).click()
}

const skipRating = () =>
  page.getByRole('dialog', { name: '这一局怎么样？' }).getByRole('button', { name: '下次再说' }).click()

/** The user has a seat in a teammate's room, whose network is up, and looks at the lobby. */
beforeEach(async () => {
  await link('野球场').click()
  room = controls().teammates.createRoom(host).id
  await page.evaluate((id) => void (location.hash = `/room/${id}`), room)
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  await link('野球场').click()
  await wayBack('返回房间')
})

test('a network that dies comes back on any page, by a new lease alone', async () => {
  const joins = calls('join')
  controls().next.fail('POST /rooms/{id}/net/lease', { status: 503 }, Infinity)
  await page.evaluate('vostrala.overlay.leave()')
  await wayBack('正在重新连接')
  expect(isCoreRunning()).toBe(false)
  controls().next.clear()
  await clock.skip(10)
  await wayBack('返回房间')
  expect([isCoreRunning(), calls('join'), page.url()]).toEqual([
    true,
    joins,
    expect.stringContaining('#/lobby'),
  ])
  await page.locator('.return-to-room').click()
  await leave()
  await skipRating()
})

test('a network that the user has stopped stays off until they ask for it', async () => {
  await page.locator('.return-to-room').click()
  controls().next.fail('POST /rooms/{id}/leave', { status: 503 })
  await leave()
  await question().getByRole('alert').waitFor()
  await question().getByRole('button', { name: '取消' }).click()
  await link('野球场').click()
  await wayBack('重试连接')
  const leases = calls('net/lease')
  await clock.skip(10)
  expect([calls('net/lease'), isCoreRunning()]).toEqual([leases, false])

  await page.locator('.return-to-room').click()
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  await leave()
  await skipRating()
})

test.each<[string, string, () => unknown]>([
  ['was kicked', '你被移出房间', () => controls().teammates.kick(room, me)],
  ['was in a room that closed', '房间已解散', () => controls().teammates.dismiss(room)],
  [
    'was kicked while the machine slept',
    '你被移出房间',
    async () => {
      controls().refuseSockets(true)
      controls().closeSocket(me, 1012)
      controls().teammates.kick(room, me)
      await client.desktop.power('resume')
    },
  ],
])('who %s reads "%s" wherever they are, for as long as it takes', async (_case, text, lose) => {
  await lose()
  const notice = page.getByRole('alert').filter({ hasText: text })
  await notice.waitFor()
  await expect.poll(isCoreRunning).toBe(false)
  await page.locator('.return-to-room').waitFor({ state: 'detached' })
  controls().refuseSockets(false)
  await skipRating()
  await link('俱乐部').click()
  await clock.skip(10)
  expect(await findFlaws(page)).toEqual([])
  await notice.getByRole('button', { name: '关闭提示' }).click()
  await notice.waitFor({ state: 'detached' })
})
