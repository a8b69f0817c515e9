import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Controls, DemoAccount } from '../dev/platform'
import { startClient, type Client } from './client'

let client: Client
let controls: Controls
let page: Page
let first: DemoAccount
let published: number

const patience = { timeout: 30_000 }
const sees = (text: string) => page.getByText(text).waitFor()
const isInside = () => page.getByRole('navigation', { name: '主导航' }).waitFor()
const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
const isConnected = ({ userId }: DemoAccount) => expect.poll(() => controls.isConnected(userId), patience)

beforeEach(async () => {
  published = 0
  client = await startClient()
  controls = client.platform.controls
  first = client.platform.accounts[0]!
  page = await client.signIn(first)
  await isConnected(first).toBe(true)
  await sees('方块冬季杯开始报名')
})
afterEach(() => client.stop())

/** Publishes an announcement without a push. Returns the text that the page shows when it knows about it. */
function publishAnnouncement(): string {
  published += 1
  controls.support.announce({
    id: published,
    kind: 'notice',
    level: 'info',
    title: '新的公告',
    body: '',
    link: '',
    club_name: '',
    game: '',
  })
  return `还有 ${published} 条`
}

async function signOut() {
  await page.getByRole('link', { name: '个人中心' }).click()
  await press('退出登录 / 切换账号')
}

test('a push reaches the page within half a second', async () => {
  async function timeOfOnePush() {
    const text = publishAnnouncement()
    const shown = page.waitForFunction(
      (text) => document.body.textContent.includes(text) && Date.now(),
      text,
      { polling: 10 },
    )
    const pushedAt = Date.now()
    controls.push(first.userId, { type: 'push.resources', domains: ['announcements'] })
    return Number(await (await shown).jsonValue()) - pushedAt
  }
  // The first time doesn't count, because the refresh after the sign-in may have brought the announcement.
  await timeOfOnePush()
  // A busy machine can only make a push slower, so a single push in time is enough.
  await expect.poll(timeOfOnePush, patience).toBeLessThan(500)
})

test('the server is gone and comes back: the user stays, catches up, and hears pushes again', async () => {
  const reconnecting = page.waitForEvent('websocket')
  controls.down()
  const missed = publishAnnouncement()
  const attempt = await reconnecting
  await expect.poll(() => attempt.isClosed(), patience).toBe(true)
  controls.up()

  await sees(missed)
  controls.push(first.userId, { type: 'push.event.reminder', title: '周末杯' })
  await sees('「周末杯」')
  await isInside()
})

test('a client that starts while the server is gone lets the user in once it is back', async () => {
  controls.down()
  await client.restart()
  page = await client.page()
  await sees('没能自动登录，请重新选择账号进入。')
  await press(first.nickname)
  await sees('网络连接失败，请检查网络后重试')

  controls.up()
  await press(first.nickname)
  await isInside()
})

test('signing out ends although the server hangs, and the user can come back', async () => {
  controls.next.hang('DELETE /auth/client-online')
  await signOut()
  await sees('选择之前登录过的账号')
  await expect
    .poll(() => controls.requests.find(({ method }) => method === 'DELETE'))
    .toMatchObject({ status: 0 })
  expect(await page.getByText('账号已在其他客户端登录').count()).toBe(0)
  await isConnected(first).toBe(false)

  // The server still has the old online session. It belongs to this client, so the user isn't asked about a takeover.
  await press(first.nickname)
  await isInside()
  await isConnected(first).toBe(true)
})

test('the next account finds nothing of the one before', async () => {
  const second = client.platform.accounts[1]!
  /** All data in the page's stores, whether it is visible or not. */
  const memory = () =>
    page.evaluate(`{
      const stores = document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s
      const answers = stores.get('_pc_query').getEntries().map((entry) => entry.state.value.data)
      JSON.stringify([stores.get('account').$state, [...stores.get('people').people], answers])
    }`)
  controls.next.garble('GET /events', { body: '{"items":[{"id":1,"title":"只给第一位的活动"}]}' }, Infinity)
  controls.push(first.userId, { type: 'push.resources', domains: ['events'] })
  controls.push(first.userId, { type: 'push.presence', user_id: 987, nickname: '第一位的朋友' })
  controls.push(first.userId, { type: 'push.event.reminder', title: '第一位的比赛' })
  await sees('第一位的比赛')
  await expect.poll(memory, patience).toMatch(/第一位的朋友.*只给第一位的活动/)

  // The new account gets no answers yet, so that they can't replace anything that the first account has left behind.
  controls.next.clear()
  for (const route of ['GET /announcements', 'GET /events']) controls.next.hang(route, Infinity)
  await signOut()
  await press('切换账号')
  const signedIn = client.signIn(second)
  await isConnected(second).toBe(true)

  expect(await page.locator('body').innerText()).not.toMatch(/第一位|方块冬季杯/)
  await expect.poll(memory, patience).toContain(second.nickname)
  expect(await memory()).not.toMatch(new RegExp(`第一位|${first.name}`))
  await isConnected(first).toBe(false)
  controls.next.clear()
  await signedIn
  await sees('方块冬季杯开始报名')
})
