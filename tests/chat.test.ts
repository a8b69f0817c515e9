import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates } from '../dev/platform'
import { drawPng } from '../dev/platform/pictures/png'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

const complaints: string[] = []

/** Signs an account in and shows the social layer. Returns the parts of the chat. */
async function sitDown(client: Client, place: number) {
  const account = client.platform.accounts[place]!
  const page = await client.signIn(account)
  page.on('pageerror', (error) => complaints.push(String(error)))
  await page.setViewportSize({ width: 1400, height: 820 })
  const panel = page.locator('.chat-panel')
  const box = panel.locator('textarea')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  return {
    ...account,
    client,
    page,
    panel,
    box,
    button,
    stream: panel.locator('.stream'),
    rowWith: (text: string) => panel.locator('.message', { hasText: text }).last(),
    async open(name: string) {
      await page.getByRole('navigation', { name: '社交导航' }).getByRole('button', { name: /^聊天/ }).click()
      await page.locator('.conversation-row', { has: page.locator('.label', { hasText: name }) }).click()
      await panel.getByPlaceholder(`发送给${name}`).click()
    },
    async write(text: string) {
      await page.keyboard.type(text)
      await page.keyboard.press('Enter')
    },
  }
}

const clients: Client[] = []
let man: Awaited<ReturnType<typeof sitDown>>
let nuo: typeof man
const controls = () => man.client.platform.controls
const lastOf = (conversationId: number) => controls().chat.messages(conversationId).at(-1)
const direct = () => controls().chat.direct(man.userId, nuo.userId)

const distanceToEnd = () =>
  man.stream.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)
const frames = (page: Page) =>
  page.evaluate('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))')

beforeAll(async () => {
  clients.push(await startClient({ withHelper: true }))
  clients.push(await startClient({ withHelper: true, beside: clients[0] }))
  ;[man, nuo] = await Promise.all([sitDown(clients[0]!, 0), sitDown(clients[1]!, 1)])
})
afterEach(() => expect(complaints.splice(0)).toEqual([]))
afterAll(async () => {
  for (const client of clients.toReversed()) await client.stop()
})

test('two friends write, see each other type, and take a message back', async () => {
  await Promise.all([man.open(nuo.nickname), nuo.open(man.nickname)])
  await man.page.keyboard.type('第一行')
  await nuo.panel.getByRole('status', { name: `${man.nickname} 正在输入…` }).waitFor()
  await man.page.keyboard.press('Shift+Enter')
  await man.write('第二行')
  await nuo.rowWith('第二行').waitFor()
  expect(lastOf(direct())?.body).toBe('第一行\n第二行')
  await expect.poll(() => controls().chat.row(direct(), nuo.userId).unread).toBe(0)

  await nuo.write('发错了')
  await man.rowWith('发错了').waitFor()
  await nuo.rowWith('发错了').hover()
  await nuo.rowWith('发错了').getByRole('button', { name: '撤回' }).click()
  await nuo.page.getByRole('dialog', { name: '撤回' }).getByRole('button', { name: '撤回' }).click()
  await man.rowWith('消息已撤回').waitFor()
  expect(await man.stream.textContent()).not.toContain('发错了')

  await man.rowWith('第二行').locator('.bubble').click({ button: 'right' })
  await man.client.desktop.chooseMenu('popup', '复制')
  await expect.poll(() => man.client.desktop.clipboardText()).toBe('第一行\n第二行')
})

test('an input method keeps its keys, also beside a mention, and the mention reaches its member', async () => {
  const channel = controls().chat.ofClub(FIRST_CLUB)
  await Promise.all([man.open('萤火联机社'), nuo.open('萤火联机社')])
  const { keyboard } = man.page
  const input = await man.page.context().newCDPSession(man.page)
  async function spell(syllables: string) {
    for (let end = 1; end <= syllables.length; end++)
      await input.send('Input.imeSetComposition', {
        text: syllables.slice(0, end),
        selectionStart: end,
        selectionEnd: end,
      })
  }
  const pressInInputMethod = (key: string) =>
    input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, windowsVirtualKeyCode: 229 })
  const commit = (text: string) => input.send('Input.insertText', { text })

  await keyboard.type('@')
  await man.panel.getByRole('option').first().waitFor()
  await spell('yi nuo')
  await pressInInputMethod('Enter')
  await pressInInputMethod('Escape')
  await commit('一诺')
  await expect.poll(() => man.panel.getByRole('option').allInnerTexts()).toEqual([nuo.nickname])
  await keyboard.press('Enter')

  await spell('jin')
  // A message that arrives while a word is being composed must not interrupt it.
  controls().chat.say(nuo.userId, channel, '插一句')
  await man.rowWith('插一句').waitFor()
  await spell('jin wan')
  await commit('今晚')
  await keyboard.press('Home')
  await spell('wei')
  await commit('喂')
  expect(await man.box.inputValue()).toBe(`喂@${nuo.nickname} 今晚`)
  await keyboard.press('Enter')

  await nuo.panel.locator('.message.highlight', { hasText: `喂@${nuo.nickname} 今晚` }).waitFor()
  expect(lastOf(channel)).toMatchObject({ body: `喂<@${nuo.userId}> 今晚`, mentions: [nuo.userId] })

  await nuo.rowWith('今晚').locator('.message-avatar').click({ button: 'right' })
  await nuo.client.desktop.chooseMenu('popup', `@${man.nickname}`)
  await expect.poll(() => nuo.box.inputValue()).toBe(`@${man.nickname} `)
  await nuo.page.keyboard.press('Backspace')
  await nuo.page.keyboard.press('Backspace')
  expect(await nuo.box.inputValue()).toBe('')
})

test('a title can be read on every colour', async () => {
  await man.open('萤火联机社')
  const colours = ['#a879f0', '#757575', '#767676', 'yellow', '#00f3', 'no colour', '']
  await man.panel
    .locator('.player-title')
    .nth(colours.length - 1)
    .waitFor()
  await man.panel.locator('.player-title').evaluateAll((titles, all) => {
    titles.forEach(({ style }, place) => style.setProperty('--title-colour', all[place % all.length]!))
  }, colours)
  const flaws = await findFlaws(man.page)
  expect(flaws.filter((flaw) => flaw.includes('player-title'))).toEqual([])
})

test('piled accents stay inside their bubble', async () => {
  await man.open(nuo.nickname)
  async function lookAbove(text: string) {
    controls().chat.say(nuo.userId, direct(), text)
    await man.rowWith(text).waitFor()
    await expect.poll(distanceToEnd).toBe(0)
    return man.rowWith(text).locator('.player-title').screenshot()
  }
  expect(await lookAbove(`aa${'\u0301'.repeat(60)}`)).toEqual(await lookAbove('没有重音'))
})

test('a sticker and a picture arrive, and the picture opens large', async () => {
  await Promise.all([man.open(nuo.nickname), nuo.open(man.nickname)])
  const stickers = man.page.getByRole('dialog', { name: '选择表情' })
  await man.button('表情').click()
  await stickers.waitFor()
  await man.page.keyboard.press('Escape')
  await stickers.waitFor({ state: 'detached' })
  await man.button('表情').click()
  await stickers.getByRole('button', { name: '开黑脸' }).click()
  await stickers.getByRole('button', { name: '带飞' }).click()
  await nuo.panel.locator('.message').last().getByAltText('表情').waitFor()
  expect(lastOf(direct())?.payload).toEqual({ pack: 'team', id: 3 })

  const chooser = man.page.waitForEvent('filechooser')
  await man.button('发送图片').click()
  await (
    await chooser
  ).setFiles({ name: 'dusk.png', mimeType: 'image/png', buffer: drawPng('dusk', 800, 400) })
  await man.button('确认裁剪').click()
  await man.page.getByRole('dialog', { name: '发送图片' }).getByRole('button', { name: '发送' }).click()
  await nuo.panel.getByAltText('聊天图片').click()

  const viewer = nuo.page.getByRole('dialog', { name: '图片查看器' })
  await viewer.getByRole('link', { name: '保存图片' }).waitFor()
  await viewer.getByAltText('聊天图片').dblclick()
  await viewer.getByText('200%').waitFor()
  await viewer.getByRole('button', { name: '适应窗口' }).click()
  const { mouse } = nuo.page
  await mouse.move(10, 10)
  await mouse.down()
  await mouse.move(60, 12)
  await mouse.up()
  expect(await viewer.isVisible()).toBe(true)
  await mouse.click(10, 10)
  await viewer.waitFor({ state: 'detached' })

  await man.page.keyboard.type('还有')
  expect([await man.box.inputValue(), await distanceToEnd()]).toEqual(['还有', 0])
  await man.box.clear()
})

test('the row being read stays put while older pages, late pictures and new messages come in', async () => {
  const { chat, next } = controls()
  const { userId } = teammates[1]!
  const id = chat.direct(man.userId, userId)
  const before = chat.messages(id).length
  chat.fill(id, 48, userId)
  // The message names a wrong size for the picture, so the row's height changes when the picture arrives.
  chat.post(id, {
    sender_user_id: userId,
    kind: 'image',
    image_id: 'seed-sunset',
    image: { width: 240, height: 20 },
  })
  chat.fill(id, 50, userId)
  chat.say(userId, id, '最后一条')
  await man.open('阿橘')
  await man.rowWith('最后一条').waitFor()
  await expect.poll(distanceToEnd).toBe(0)

  next.slow('GET /messages/{id}/image', 1000)
  const row = man.rowWith(`第 ${before + 54} 条`)
  const placeOfRow = async () => Math.round((await row.boundingBox())!.y)
  const place = await row.evaluate((element) => {
    element.closest('.stream')!.scrollTop = 0
    return Math.round(element.getBoundingClientRect().y)
  })
  await man.rowWith(`第 ${before + 1} 条`).waitFor({ state: 'attached' })
  expect(await placeOfRow()).toBe(place)
  const picture = man.panel.locator('.image-message').last()
  await expect.poll(async () => (await picture.boundingBox())!.height).toBeGreaterThan(100)
  chat.say(userId, id, '又来一条')
  await man.rowWith('又来一条').waitFor({ state: 'attached' })
  await frames(man.page)
  expect([await placeOfRow(), await man.button('回到最新').count()]).toEqual([place, 0])

  await row.hover()
  await man.page.mouse.wheel(0, 100)
  await man.button('回到最新').click()
  await expect.poll(distanceToEnd).toBe(0)
  await man.box.fill('一\n二\n三\n四\n五')
  await frames(man.page)
  expect(await distanceToEnd()).toBe(0)
  await man.box.clear()
})

test('an invitation leads out of one room into another, where a die is rolled', async () => {
  const { createRoom, roomOf } = controls().teammates
  const room = createRoom(man.userId, { title: '今晚开岛' })
  const other = createRoom(nuo.userId, { title: '一个人挖矿' })
  const online = ({ page }: typeof man) =>
    page.getByText('房间网络已建立').first().waitFor({ timeout: 60_000 })
  await man.page.evaluate(`location.hash = '#/room/${room.id}'`)
  await nuo.page.evaluate(`location.hash = '#/room/${other.id}'`)
  await Promise.all([online(man), online(nuo)])

  await man.button('邀请').click()
  const invitation = man.page.getByRole('dialog', { name: '邀请上车' })
  await invitation.getByRole('button', { name: nuo.nickname }).click()
  await invitation.getByRole('button', { name: '发送邀请' }).click()
  await invitation.getByText('已发出 1 个邀请').waitFor()
  await man.page.keyboard.press('Escape')

  await nuo.open(man.nickname)
  const card = nuo.panel.locator('.invite-message', { hasText: '今晚开岛' })
  await card.getByText('1/8').waitFor()
  await card.getByRole('button', { name: '上车' }).click()
  await nuo.page.getByText('你是「一个人挖矿」的房主，房里没有别人了').waitFor()
  await nuo.button('退出并上车').click()
  await expect.poll(() => roomOf(nuo.userId)).toBe(room.id)
  await online(nuo)
  expect(nuo.page.url()).toContain(`#/room/${room.id}`)

  controls().teammates.kick(room.id, nuo.userId)
  await nuo.button('进入房间').waitFor()
  await card.getByRole('button', { name: '上车' }).click()
  await expect.poll(() => roomOf(nuo.userId)).toBe(room.id)
  await online(nuo)

  await Promise.all([man.open('今晚开岛'), nuo.open('今晚开岛')])
  await man.rowWith(`${nuo.nickname} 上车了`).waitFor()
  await nuo.button('掷骰子').click()
  await man.rowWith('掷出了').waitFor()
  const { value } = lastOf(controls().chat.ofRoom(room.id))!.payload
  expect(await man.rowWith('掷出了').locator('circle').count()).toBe(value)

  await nuo.page.setViewportSize({ width: 480, height: 820 })
  await nuo.button('返回房间').click()
  await nuo.panel.waitFor({ state: 'hidden' })
  await nuo.page.setViewportSize({ width: 1400, height: 820 })
})

test('a lucky bag is claimed once, and a claim that fails says why', async () => {
  const { chat, next, teammates: seats } = controls()
  const roomId = seats.roomOf(man.userId) ?? seats.createRoom(man.userId).id
  const payload = { club_id: FIRST_CLUB, room_id: roomId, distribution_id: 1, title: '周末福袋' }
  chat.post(chat.ofClub(FIRST_CLUB), { kind: 'lucky_bag', payload })
  await man.open('萤火联机社')
  next.fail('POST /rooms/{id}/lucky-bags/{distributionID}/claim', { status: 429, message: '抢的人太多了' })
  await man.button('领取福袋').click()
  await man.panel.getByText('抢的人太多了').waitFor()

  await man.button('领取福袋').click()
  const outcome = man.page.getByRole('dialog', { name: '周末福袋' })
  await outcome.getByText('恭喜你中奖啦').waitFor()
  expect(await outcome.locator('canvas').boundingBox()).toMatchObject(man.page.viewportSize()!)
  await outcome.getByRole('button', { name: '知道了' }).click()
  await expect.poll(() => man.button('已领取 · 平台日卡').isDisabled()).toBe(true)
})
