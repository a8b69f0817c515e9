import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

const clients: Client[] = []
let man: Page
let nuo: Page

const controls = () => clients[0]!.platform.controls
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const open = (page: Page, slug: string) => page.evaluate((to) => (location.hash = `/events/${to}`), slug)
const path = (page: Page) => new URL(page.url()).hash.slice(1)

beforeAll(async () => {
  clients.push(await startClient({ withHelper: true }))
  clients.push(await startClient({ withHelper: true, beside: clients[0] }))
  const [first, second] = clients[0]!.platform.accounts
  ;[man, nuo] = await Promise.all([clients[0]!.signIn(first), clients[1]!.signIn(second)])
})
afterAll(async () => {
  for (const client of clients.toReversed()) await client.stop()
})

test('two players sign up, and one founds the team that the other joins until it is locked', async () => {
  for (const page of [man, nuo]) {
    await open(page, 'winter-blocks-cup')
    await button(page, '立即报名').click()
    await page.getByLabel('游戏昵称').fill('方块人')
    await page.keyboard.press('Enter')
    await page.getByText('已报名 · 已确认').waitFor()
  }
  await button(man, '建队').click()
  await man.keyboard.type('雪人')
  await man.keyboard.press('Enter')
  await man.getByText('我在「雪人」· 队长').waitFor()

  await nuo.reload()
  const team = nuo.getByRole('listitem').filter({ hasText: '雪人' })
  await team.getByRole('button', { name: '作为替补加入' }).click()
  await nuo.getByText('我在「雪人」· 替补').waitFor()

  await button(man, '编辑简介').click()
  await man.keyboard.type('周末开工')
  await button(man, '保存简介').click()
  await man.getByRole('listitem').getByText('周末开工').waitFor()
  await button(man, '锁定队伍').click()
  await button(man, '解锁队伍').waitFor()
  await button(nuo, '退出队伍').click()
  await team.getByText('已锁定').waitFor()
  await nuo.setViewportSize({ width: 380, height: 800 })
  expect(await findFlaws(nuo)).toEqual([])

  await button(man, '复制分享链接').click()
  await expect
    .poll(() => clients[0]!.desktop.clipboardText())
    .toContain('https://www.vostrala.com/events/winter-blocks-cup')
})

test("what an organiser gives as the event's colour is never fetched", async () => {
  await open(man, 'winter-blocks-cup')
  const grounds = await man.locator('.event-hero').evaluate((hero: HTMLElement) => {
    hero.style.setProperty('--event-accent', 'url(https://elsewhere.test/)')
    return [...hero.querySelectorAll('*')].map((part) => getComputedStyle(part, '::before').backgroundImage)
  })
  expect(grounds.join()).not.toContain('elsewhere.test')
})

test('a result goes out with its cropped screenshot, and once approved the bracket moves on', async () => {
  await open(man, 'isles-night-league')
  // The sign-up is over, so a player who leaves can't come back. The client must ask first.
  for (const name of ['退出队伍', '取消报名']) {
    await button(man, name).click()
    await man.getByRole('dialog', { name }).getByRole('button', { name: '取消', exact: true }).click()
  }
  await man.getByRole('combobox', { name: '选择场次' }).click()
  await man.getByRole('option', { name: '晚风车队 对 土豆突击' }).click()
  await man.getByLabel('晚风车队', { exact: true }).fill('2')
  const picture = { name: 'end.png', mimeType: 'image/png', buffer: await man.screenshot() }
  await man.locator('.match-result-submission [type=file]').setInputFiles(picture)
  await button(man, '确认裁剪').click()
  await man.getByAltText('待提交的比赛截图').waitFor()
  await button(man, '提交审核').click()
  await man.getByText('待审核', { exact: true }).waitFor()
  const sent = controls().requests.find(({ path: route }) => /^\/matches\/\d+\/results$/.test(route))
  expect(sent?.body).toMatchObject({ home_score: 2, evidence: expect.stringMatching(/^data:image\/png;/) })

  controls().events.review(802, true)
  await man.reload()
  const final = man.locator('.match-card').filter({ hasText: '海盐汽水' }).filter({ hasText: '晚风车队' })
  await final.getByText('待开始').waitFor()
  for (const width of [380, 1400]) {
    await man.setViewportSize({ width, height: 800 })
    await final.scrollIntoViewIfNeeded()
    expect(await findFlaws(man)).toEqual([])
  }
})

test('a confirmed player opens the room of the next match, as staff when the club asks for that', async () => {
  controls().next.fail('POST /rooms', { status: 403, code: 'club_staff_confirmation_required' })
  await button(man, '开比赛房').click()
  await button(man, '确认创建').click()
  await expect.poll(() => path(man)).toMatch(/^\/room\/\d+$/)
  await man.getByRole('heading', { name: '群岛夜航联赛 比赛房', level: 1 }).waitFor()
  const [, created] = controls().requests.filter((call) => call.method === 'POST' && call.path === '/rooms')
  expect(created?.body).toMatchObject({ event_id: 502, match_id: 803, club_staff_confirmed: true })

  await open(man, 'isles-night-league')
  await man.getByRole('link', { name: '返回当前房间' }).waitFor()
})
