import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 300_000 })

/** Tickets that the platform knows from the start. */
const LATENCY = 8004
const ECHO = 8003

let client: Client
let page: Page

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const tab = (name: RegExp) => page.getByRole('tab', { name })
const text = (name: string) => page.getByText(name, { exact: true })
const go = (hash: string) => page.evaluate((wanted) => void (location.hash = wanted), hash)
const asked = (method: string, path: string) =>
  client.platform.controls.requests.filter((call) => call.method === method && call.path === path)

beforeEach(async () => {
  client = await startClient({ platform: 'win32' })
  page = await client.signIn()
  await expect
    .poll(() => client.platform.controls.isConnected(client.platform.accounts[0]!.userId))
    .toBe(true)
  await page.getByRole('link', { name: '个人中心' }).click()
  await page.getByRole('link', { name: '获得帮助' }).click()
  // Some tests reload the page. Before the navigation has finished, a reload would lead back to the old page.
  await tab(/帮助中心/).waitFor()
})
afterEach(() => client.stop())

test('whoever finds no answer in the articles writes a ticket, is answered, answers and rates', async () => {
  const { next, support } = client.platform.controls
  const searches = () => asked('GET', '/public/support/articles').map(({ query }) => query)
  await page.getByPlaceholder('搜一下').pressSequentially('兑换码怎么')
  await expect.poll(searches).toContainEqual({ q: '兑换码怎么' })
  // One request loads the first list. Typing must not send one for each letter, but a busy machine may need a few.
  expect(searches()[0]).toEqual({})
  expect(searches().length).toBeLessThan(6)
  await button(/进不去房间/).waitFor({ state: 'detached' })
  await button(/兑换码怎么用/).click()
  await page.getByText('兑换码只能用一次').waitFor()
  await button('联系客服').click()

  const subject = page.getByLabel('一句话说明')
  const body = page.getByLabel('详细描述')
  await button('看不到队友').click()
  await button('掉线').click()
  await page.getByLabel('附上诊断信息').check()
  await button('语音').click()
  await button('联机与网络').click()
  expect(await page.getByLabel('附上诊断信息').isChecked()).toBe(false)
  await page.getByLabel('附上诊断信息').check()
  await button('掉线').click()
  await subject.fill('  每晚九点掉线 ')
  await body.fill('   ')
  expect(await button('提交').isDisabled()).toBe(true)
  await body.fill('重启路由器也没有用\n昨天开始的')

  next.fail('POST /support/tickets', { status: 503, message: '客服系统维护中' })
  await button('提交').click()
  await page.getByRole('alert').getByText('客服系统维护中').waitFor()
  await button('提交').click()
  await page.getByRole('heading', { name: '每晚九点掉线 已提交' }).waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
  const { body: sent } = asked('POST', '/support/tickets').at(-1)!
  expect(sent).toMatchObject({
    category: 'network',
    tags: ['掉线'],
    subject: '每晚九点掉线',
    body: '重启路由器也没有用\n昨天开始的',
    urgent: false,
    diagnostics: { app_version: '1.0.0', platform: 'win32' },
  })

  const id = Number((await page.getByText(/^VS\d+ · 联机与网络 · 正在等客服回复$/).innerText()).match(/\d+/))
  support.reply(id, '请打开增强连接')
  await text('请打开增强连接').waitFor()
  await text('等你回复').waitFor()
  await page.getByPlaceholder('补充点什么…').fill(' 好了 ')
  await page.getByRole('article').getByRole('button', { name: '发送' }).click()
  await text('处理中').waitFor()
  expect(await page.locator('article li').allInnerTexts()).toEqual([
    expect.stringMatching(/^我[^]*昨天开始的$/),
    expect.stringMatching(/^沃斯拉客服[^]*增强连接$/),
    expect.stringMatching(/^我[^]*\n好了$/),
  ])
  // The push may show the user's answer before the request has ended. The field is emptied only at its end.
  await expect.poll(() => page.getByPlaceholder('补充点什么…').inputValue()).toBe('')

  support.solve(id)
  await button('跳过').waitFor()
  // `solve` causes two pushes. The second may open the question again, which the test then skips again.
  await expect
    .poll(async () => {
      for (const skip of await button('跳过').all()) await skip.click()
      return text('这次的处理怎么样？').count()
    })
    .toBe(0)
  support.close(id)
  await page.getByText('解决后 7 天内没有新的回复').waitFor()
  await button('4 星').click()
  await page.getByPlaceholder('还想说点什么').fill('很快')
  await button('提交').click()
  await text('谢谢你的评价，我们会继续改进。').waitFor()
  expect(asked('POST', `/support/tickets/${id}/score`)[0]!.body).toEqual({
    score: 4,
    is_solved: true,
    reason: '很快',
  })
  await page.getByText('不能再回复').waitFor()
  expect(await page.getByPlaceholder('补充点什么…').count()).toBe(0)
})

test('neither a push nor a look elsewhere takes what was typed, opens what was left, or mixes two tickets', async () => {
  const { support, next } = client.platform.controls
  const answer = page.getByPlaceholder('补充点什么…')
  await tab(/联系客服/).click()
  await page.getByLabel('详细描述').fill('写到一半')
  await tab(/我的反馈/).click()
  await button(/晚上八点以后延迟很高/).click()
  await answer.fill('打开以后')
  support.reply(LATENCY, '有改善吗')
  await text('有改善吗').waitFor()
  await go('#/lobby')
  await page.getByRole('heading', { name: '帮助与客服' }).waitFor({ state: 'detached' })
  support.close(LATENCY)
  await go('#/support')
  await page.getByText('不能再回复').waitFor()
  expect(await answer.inputValue()).toBe('打开以后')

  await button('← 返回列表').click()
  support.reply(LATENCY, '还在吗')
  await button(/晚上八点以后延迟很高.*等你回复/).waitFor()
  expect(await button('← 返回列表').count()).toBe(0)
  await tab(/联系客服/).click()
  expect(await page.getByLabel('详细描述').inputValue()).toBe('写到一半')
  await page.getByLabel('一句话说明').fill('先去看看别的')
  next.holdReply('POST /support/tickets')
  await button('提交').click()
  await tab(/我的反馈/).click()
  next.clear()
  await button(/先去看看别的/).waitFor()

  // The answer for the ticket that is clicked first arrives last. It must not replace the ticket that is open by then.
  await tab(/我的反馈/).click()
  next.hang(`GET /support/tickets/${LATENCY}`, Infinity)
  await button(/晚上八点以后延迟很高/).click()
  await button(/有回声/).click()
  await text('这次的处理怎么样？').waitFor()
  next.clear()
  support.reply(ECHO, '好的')
  await text('好的').waitFor()
  expect(await page.getByRole('heading', { name: /有回声/ }).count()).toBe(1)

  support.solve(ECHO)
  support.solve(LATENCY)
  await page.getByPlaceholder('还想说点什么').fill('回声还在')
  await button('← 返回列表').click()
  // The keyboard focus must be back on the ticket that was open.
  await page.locator('button:focus', { hasText: '有回声' }).waitFor()
  await button(/晚上八点以后延迟很高/).click()
  await page.getByRole('heading', { name: /延迟很高/ }).waitFor()
  expect(await page.getByPlaceholder('还想说点什么').inputValue()).toBe('')
})

test('whatever the server does, each tab says how things stand, and can be read', async () => {
  const { next, support } = client.platform.controls
  await page.evaluate(() => window.vostrala.prefs.set({ theme: 'auto' }))
  const flaws: string[] = []
  async function examine(scene: string) {
    for (const colorScheme of ['dark', 'light'] as const) {
      await page.emulateMedia({ colorScheme })
      for (const width of [380, 960, 1400]) {
        await page.setViewportSize({ width, height: 760 })
        flaws.push(...(await findFlaws(page)).map((flaw) => `${scene} ${colorScheme} ${width}: ${flaw}`))
      }
    }
  }
  /** Only looks at the main page, because the chat beside it may be loading too. */
  const loading = () => page.getByRole('main').getByRole('status', { name: '加载中…' })
  /** Reloads the page and opens one of its tabs, as an impatient user does. */
  async function reopen(name: RegExp) {
    await page.reload()
    await tab(name).click()
  }

  next.hang('GET /public/support/articles', Infinity)
  next.hang('GET /support/tickets', Infinity)
  next.hang('GET /support/categories', Infinity)
  await reopen(/帮助中心/)
  await loading().waitFor()
  await examine('articles on their way')
  // The hanging requests may have timed out during `examine`, so the page is loaded again.
  await reopen(/我的反馈/)
  await loading().waitFor()
  await tab(/联系客服/).click()
  await text('正在读取反馈分类…').waitFor()
  next.clear()
  await button('联机与网络').waitFor()
  await examine('form')

  const refusal = { status: 400, message: '服务暂时不可用' }
  next.fail('GET /public/support/articles', refusal, Infinity)
  next.fail('GET /support/tickets', refusal, Infinity)
  next.fail('GET /support/categories', refusal, Infinity)
  await reopen(/联系客服/)
  await page.getByRole('alert').getByText('服务暂时不可用').waitFor()
  await examine('no categories')
  for (const name of [/帮助中心/, /我的反馈/]) {
    await tab(name).click()
    await page.getByRole('alert').getByText('服务暂时不可用').waitFor()
  }
  // The request is held back first. Otherwise the list might load by itself before the button is clicked.
  next.clear()
  next.hang('GET /support/tickets', Infinity)
  await button('重试').click()
  next.clear()
  await button(/晚上八点以后延迟很高/).waitFor()

  next.fail(`GET /support/tickets/${LATENCY}`, refusal)
  await button(/晚上八点以后延迟很高/).click()
  await page.getByRole('alert').getByText('服务暂时不可用').waitFor()
  await examine('tickets')
  support.reply(ECHO, `${'没有空格的很长一句话'.repeat(40)}\nhttps://www.vostrala.com/${'a'.repeat(300)}`)
  support.solve(ECHO)
  await button(/有回声/).click()
  await text('这次的处理怎么样？').waitFor()
  await examine('thread')
  await reopen(/帮助中心/)
  await button(/防火墙和杀毒软件/).click()
  await text('没解决？').waitFor()
  await examine('article')
  expect(flaws).toEqual([])
})
