import { site } from '@vostrala/site'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates } from '../dev/platform'
import { toWire } from '../dev/platform/http/wire'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 180_000, hookTimeout: 120_000 })

const MASONS = FIRST_CLUB + 2

let client: Client
let page: Page
let me: number

const controls = () => client.platform.controls
const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = (name: string) => page.getByRole('dialog', { name })
const chat = (text: string) => page.locator('.chat-panel').getByText(text).last()
const seat = () => controls().teammates.roomOf(me)

/** Without this, the dialog that asks for a rating of the last room would cover the page. */
const askForNoRating = () =>
  controls().next.garble('GET /rooms/pending-ratings', { body: '{"items":[]}' }, Infinity)

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  // This account has a verified name and no day tickets, and isn't in the club yet.
  const account = client.platform.accounts[1]!
  me = account.userId
  askForNoRating()
  page = await client.signIn(account)
  await page.setViewportSize({ width: 1400, height: 860 })
})
afterAll(() => client?.stop())

test('a newcomer pays for a membership, and the club’s conversations, gatherings and rooms open', async () => {
  await page.getByRole('link', { name: '俱乐部' }).click()
  await button('方块建造局').click()
  await page.getByText('尚未加入').waitFor()

  await button('订阅会员').click()
  await dialog('开通会员').getByRole('button', { name: '测试支付' }).click()
  await button('去支付').click()
  await button('确认测试付款').click()
  await dialog('开通会员').getByText('会员已开通，欢迎加入方块建造局').waitFor()
  await button('好的').click()
  await page.getByText(/会员有效期至/).waitFor()

  await button('签到').click()
  await button('立即签到').click()
  await chat('签到成功！').waitFor()
  await button('频道').click()
  await page.getByPlaceholder(/发送给方块建造局/).waitFor()
  await button('预约新的一局').click()
  await chat('我想发起一局').waitFor()

  const gathering = page.getByRole('listitem').filter({ hasText: '地铁验收' })
  await gathering.getByRole('button', { name: '报名' }).click()
  await gathering.getByText('4 / 24 人').waitFor()
  await gathering.getByRole('button', { name: '退出' }).click()
  await gathering.getByText('3 / 24 人').waitFor()
  expect(await findFlaws(page)).toEqual([])

  // The text "已复制" is shown for two seconds only, so the wait for it starts before the click.
  await Promise.all([gathering.getByText('已复制').waitFor(), button('分享「地铁验收」组局').click()])
  await button('萤火联机社').click()
  // The text looks as if a friend had sent it, because the client ignores what it has copied itself.
  await client.desktop.setClipboardText(`看这个 ${await client.desktop.clipboardText()}`)
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await dialog('是否报名组局').getByRole('button', { name: '报名' }).click()
  await gathering.getByRole('button', { name: '退出' }).waitFor()

  const room = controls().teammates.createRoom(teammates[0]!.userId, { title: '三号线试乘', club_id: MASONS })
  await page.getByRole('article', { name: '三号线试乘' }).getByRole('link', { name: '加入' }).click()
  await expect.poll(seat).toBe(room.id)
  controls().teammates.leave(me)

  await page.getByRole('link', { name: '俱乐部' }).click()
  controls().clubs.update(MASONS, { announcement: '三号线今天检修' })
  await page.getByText('公告 · 三号线今天检修').waitFor()
  await button('开房').click()
  await dialog('创建房间').getByLabel('房间名').fill('第七区')
  await button('创建并进入').click()
  await expect.poll(seat).not.toBeNull()
  await page.waitForURL(`**/room/${seat()}`)
  controls().teammates.leave(me)
})

test('who renews reads the receipt while the account lags behind, and hears of that before paying again', async () => {
  const { commerce, next } = controls()
  await page.getByRole('link', { name: '俱乐部' }).click()
  commerce.endMemberships(me)
  const lagging = { body: toWire(controls().teammates.call(me, 'GET /me'), site.apiOrigin) }
  await page.getByText(/会员已于 .* 到期/).waitFor()

  next.fail('GET /me', { status: 500 })
  next.garble('GET /me', lagging, Infinity)
  await button('会员续期').click()
  await dialog('开通会员').getByRole('button', { name: '测试支付' }).click()
  await button('去支付').click()
  await button('确认测试付款').click()
  await dialog('开通会员').getByText('支付成功').waitFor()
  await page.getByText('会员已开通，正在到账').waitFor()
  await button('好的').click()
  await page.reload()
  await page.getByText('会员已开通，正在到账').waitFor()
  await button('会员续期').click()
  await dialog('会员续期').getByText('正在到账，无需重复兑换或充值').waitFor()
  next.clear()
  askForNoRating()
  await dialog('会员续期')
    .getByText(/会员已到账，有效期至/)
    .waitFor()
  expect(await findFlaws(page)).toEqual([])
  expect(commerce.orders(me).map(({ status }) => status)).toEqual(['paid', 'paid'])

  commerce.grantTickets(me, 2)
  await button('仍要续期').click()
  await button('兑换并继续').click()
  await dialog('日卡兑换').getByText('「方块建造局」会员期已延长 1 天').waitFor()
  await page.keyboard.press('Enter')
  await dialog('日卡兑换').waitFor({ state: 'detached' })
  expect(commerce.ticketBalance(me)).toBe(1)
})

test('a double click signs up for a gathering, and not back out', async () => {
  await page.getByRole('link', { name: '俱乐部' }).click()
  const people = new Set([teammates[0]!.userId])
  const starts_at = new Date(Date.now() + 3_600_000).toISOString()
  const part = { playstyle_label: '双击开黑', starts_at, people }
  controls().clubs.planGathering(MASONS, teammates[0]!.userId, part)
  await button('刷新组局列表').click()
  const gathering = page.getByRole('listitem').filter({ hasText: '双击开黑' })
  await gathering.getByRole('button', { name: '报名' }).click()
  // If the server is fast, the second click of a double click hits this button. It must not undo the sign-up.
  await gathering.getByRole('button', { name: '退出' }).click({ trial: true })
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  const refreshed = page.waitForResponse(/gatherings$/)
  await button('刷新组局列表').click()
  await refreshed
  expect(people.has(me)).toBe(true)
})

test('the last one in a gathering is asked before it goes; who is banned is offered nothing more', async () => {
  await page.getByRole('link', { name: '俱乐部' }).click()
  const gathering = page.getByRole('listitem').filter({ hasText: '临时起意' })
  async function leaveTheLastOne() {
    const starts_at = new Date(Date.now() + 3_600_000).toISOString()
    const id = controls().clubs.planGathering(MASONS, teammates[0]!.userId, {
      starts_at,
      people: new Set([me]),
    })
    await button('刷新组局列表').click()
    await gathering.getByRole('button', { name: '退出' }).click()
    await dialog('解散这局？').waitFor()
    return id
  }
  await leaveTheLastOne()
  await button('解散本局').click()
  await gathering.waitFor({ state: 'detached' })
  // A gathering that has begun can't be dissolved any more, so the question disappears.
  controls().clubs.startGathering(await leaveTheLastOne())
  controls().push(me, { type: 'push.resources', domains: ['club-gatherings'] })
  await dialog('解散这局？').waitFor({ state: 'detached' })

  controls().clubs.ban(MASONS, me)
  await page.getByText('账号受限 · 你已被这家俱乐部封禁，不能在它名下开房').waitFor()
  await page.getByText(/会员有效期至/).waitFor()
  for (const name of ['开房', '会员续期', '预约新的一局']) expect(await button(name).count()).toBe(0)
})

test('another club begins at its top, and the title bar lies flat again', async () => {
  await button('知道了').click()
  const raised = page.locator('.chrome.glass')
  const scrollTo = (top: number) =>
    page.locator('.club-content').evaluate((content, to) => content.scrollTo(0, to), top)
  await scrollTo(0)
  await raised.waitFor({ state: 'detached' })
  await scrollTo(200)
  await raised.waitFor()
  await button('萤火联机社').click()
  await raised.waitFor({ state: 'detached' })
})

test('what the keyboard goes back to stands clear of the title bar', async () => {
  await page.setViewportSize({ width: 1000, height: 620 })
  await page.getByRole('link', { name: '俱乐部', exact: true }).click()
  await button('萤火联机社').click()
  await button('俱乐部手册').waitFor()
  await page.locator('.club-content').evaluate((content) => content.scrollTo(0, content.scrollHeight))
  const isSeen = await button('俱乐部手册').evaluate((element) => {
    element.focus()
    const { left, top } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(left + 4, top + 4))
  })
  expect(isSeen).toBe(true)
})
