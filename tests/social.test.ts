import type { Locator, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates, type Controls } from '../dev/platform'
import { startClient, type Client } from './client'

// The tests share one client and run in order; the first starts a second client.
vi.setConfig({ testTimeout: 150_000, hookTimeout: 150_000 })

const WIDE = { width: 1400, height: 760 }
const NARROW = { width: 380, height: 600 }
const [ORANGE, STRANGER] = [teammates[1]!.userId, teammates[2]!.userId]

let client: Client
let controls: Controls
let page: Page
let me: number
const complaints: string[] = []

const button = (name: string | RegExp, within: Page | Locator = page) =>
  within.getByRole('button', { name, exact: true })
const dialog = (name: string, on = page) => on.getByRole('dialog', { name })
const layer = () => page.getByRole('complementary', { name: '社交层' })
const friendRow = (name: string, on = page) => on.locator('.friend-row', { hasText: name })
const row = (name: string) =>
  page.locator('.conversation-row').filter({ has: page.locator(`.label:text-is("${name}")`) })
const listed = () => page.locator('.conversation-row .label').allTextContents()
const focused = () =>
  page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent)
const openChats = () => button(/^聊天/, layer()).click()
const openFriends = (on = page) => button('好友', on).click()

async function chooseFromMenu(name: string, item: string) {
  await row(name).click({ button: 'right' })
  await expect.poll(() => client.desktop.chooseMenu('popup', item).then(() => true)).toBe(true)
}

async function expectFlawless(colorScheme: 'light' | 'dark') {
  await page.emulateMedia({ colorScheme })
  expect(await findFlaws(page)).toEqual([])
}

beforeAll(async () => {
  client = await startClient()
  controls = client.platform.controls
  me = client.platform.accounts[0]!.userId
  page = await client.signIn()
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.evaluate(() => window.vostrala.prefs.set({ theme: 'auto' }))
  await page.reload()
  page.on('pageerror', (error) => complaints.push(String(error)))
  await page.setViewportSize(WIDE)
  await page.locator('.chat-panel').waitFor()
  await vi.waitFor(() => expect(controls.isConnected(me)).toBe(true), 15_000)
})
afterEach(() => expect(complaints.splice(0)).toEqual([]))
afterAll(() => client.stop())

test('two users become friends by passport id, see each other come and go, and one blocks the other', async () => {
  const guest = client.platform.accounts.find(({ code }) => !code)!
  const other = await startClient({ beside: client })
  onTestFinished(() => other.stop())
  const theirs = await other.signIn(guest)
  await theirs.emulateMedia({ reducedMotion: 'reduce' })
  await openFriends(theirs)
  await theirs.getByText('还没有好友').waitFor()
  await expect.poll(() => controls.isConnected(guest.userId)).toBe(true)

  await openFriends()
  await button('添加好友').click()
  await page.getByLabel('通行证 ID').fill(guest.name)
  await page.keyboard.press('Enter')
  await page.getByLabel('好友申请附言').fill('今晚一起')
  await button('发送好友申请').click()
  await page.getByText('申请已发出').waitFor()
  await button('关闭添加好友').click()

  await button('好友申请，1 条待处理', theirs).click()
  await theirs.getByText('今晚一起').waitFor()
  await button('同意', theirs).click()
  await theirs.getByText('没有待处理的申请').waitFor()
  await theirs.keyboard.press('Escape')
  await friendRow('小满不熬夜', theirs).waitFor()

  const presence = () => friendRow(guest.nickname).locator('small').innerText()
  await expect.poll(presence).toBe('在线')
  await theirs.getByRole('combobox', { name: '向好友显示的在线状态' }).click()
  await theirs.getByRole('option', { name: '隐身' }).click()
  await expect.poll(presence).toBe('')

  await friendRow('小满不熬夜', theirs).locator('.friend-main').click()
  await theirs.locator('.chat-panel textarea').fill('人呢')
  await button('查看资料', friendRow(guest.nickname)).click()
  await button('加入黑名单').click()
  await button('加入黑名单', dialog('加入黑名单')).click()
  await dialog('加入黑名单').waitFor({ state: 'detached' })
  await button('移出黑名单').waitFor()
  await page.keyboard.press('Escape')
  await friendRow(guest.nickname).waitFor({ state: 'detached' })
  await theirs.getByText('私聊 · 好友').waitFor()
  await theirs.keyboard.press('Enter')
  await button(/^发送失败：对方暂时收不到你的消息/, theirs).waitFor()
})

test('a remark and a group are saved; a refusal stays in the dialog', async () => {
  await openFriends()
  await button('修改分组和备注', friendRow('南风知意')).click()
  expect(await focused()).toBe('好友备注')
  await page.keyboard.insertText(' 风哥 ')
  await button('周末档').click()
  controls.next.fail('PATCH /friends/{userID}', { status: 400, message: '备注不合适' })
  await button('保存').click()
  await dialog('好友分组与备注').getByText('备注不合适').waitFor()
  await expectFlawless('light')
  await button('保存').click()
  await dialog('好友分组与备注').waitFor({ state: 'detached' })
  await page.locator('.friend-group', { hasText: '周末档' }).getByText('南风知意 · ').waitFor()
  expect(await friendRow('南风知意').locator('.player-name').textContent()).toBe('风哥')
})

test('requests are accepted in a batch, and the rail follows friends and their presence', async () => {
  await openFriends()
  controls.social.request(STRANGER, me)
  await button('好友申请，3 条待处理').click()
  expect(await focused()).toBe('关闭好友申请')
  await page.getByLabel('全选').check()
  await page.getByLabel('选择 月下独酌 的申请').uncheck()
  await expectFlawless('light')
  await button('批量同意').click()
  await page.getByText('收到的 1').waitFor()
  controls.social.accept(teammates.at(-1)!.userId, me)
  await page.getByText('没有等待中的申请').waitFor()
  await page.mouse.click(5, 400)
  await expect.poll(focused).toBe('好友申请，1 条待处理')
  await expectFlawless('dark')

  await button('收起社交层').click()
  for (const { userId } of teammates) controls.social.setPresence(userId, 'today')
  await button('0/9').waitFor()
  controls.social.setPresence(STRANGER, 'online')
  await button('1/9').waitFor()
  expect((await layer().boundingBox())?.width).toBe(58)
  await expectFlawless('dark')
  await button(/^与 .* 聊天$/)
    .first()
    .click()
  await layer().getByText('私聊 · 在线').waitFor()
})

test('the list is filtered, searched, pinned and pruned', async () => {
  await openChats()
  await button('全部已读').click()
  controls.chat.say(ORANGE, controls.chat.direct(ORANGE, me), '矿洞塌了')
  await button(/^未读\s*1$/).click()
  await expect.poll(listed).toEqual(['阿橘'])
  await row('阿橘').click()
  await button('返回列表').click()
  await row('阿橘').getByText('已读').waitFor()
  await button('全部').click()

  await page.getByLabel('搜索会话').fill('矿洞')
  await expect.poll(listed).toEqual(['阿橘'])
  await page.getByLabel('搜索会话').fill('没有这一句')
  await page.getByText('没有匹配的会话').waitFor()
  await button('清空搜索').click()

  const unmet = client.platform.accounts[4]!
  controls.chat.post(controls.chat.direct(ORANGE, me), {
    sender_user_id: ORANGE,
    body: `喂<@${unmet.userId}> 今晚`,
  })
  await row('阿橘').getByText(`喂@${unmet.nickname} 今晚`).waitFor()

  await chooseFromMenu('方块建造局', '置顶')
  await expect.poll(async () => (await listed()).slice(0, 3)).toEqual(['一诺千斤', '方块建造局', '阿橘'])
  await expectFlawless('dark')
  await chooseFromMenu('阿橘', '删除会话')
  await button('删除', dialog('删除会话')).click()
  await row('阿橘').waitFor({ state: 'detached' })
})

test('a pill and a double click on the tab lead to what is unread below the list', async () => {
  await openChats()
  const ids = teammates.slice(3, 13).map(({ userId }) => {
    // Each conversation gets its own time, because those of the same millisecond have no order.
    controls.jumpClock(10)
    controls.social.befriend(me, userId)
    controls.chat.say(userId, controls.chat.direct(userId, me), '在吗')
    return controls.chat.direct(userId, me)
  })
  const oldest = page.locator(`[data-conversation-id="${ids[0]}"]`)
  const oldestIsShown = () =>
    expect.poll(async () => (await oldest.boundingBox())!.y).toBeLessThan(WIDE.height - 50)
  const pill = button('↓ 1 条未读在下方')
  await button(/^未读\s*10$/).waitFor()
  for (const id of ids.slice(1)) controls.chat.read(me, id)
  await pill.waitFor()
  await page.setViewportSize({ ...WIDE, height: 1100 })
  await pill.waitFor({ state: 'detached' })
  await page.setViewportSize(WIDE)
  await pill.click()
  await pill.waitFor({ state: 'detached' })
  await oldestIsShown()

  await openFriends()
  await button(/^聊天/, layer()).dblclick()
  await oldestIsShown()
})

test('the card copies the passport id and blocks; the block list lets the player back in; a friend is deleted', async () => {
  await openFriends()
  await button('查看资料', friendRow('深海鱼丸')).click()
  const card = dialog('用户资料')
  await card.getByText('作为房主收到的评价').or(card.getByText('还没有人评价过')).waitFor()
  await button(/点击复制$/, card).click()
  await card.getByText('已复制').waitFor()
  expect(await client.evaluate(({ clipboard }) => clipboard.readText())).toMatch(/^\d{6}$/)
  await expectFlawless('light')

  await button('加入黑名单', card).click()
  await page.keyboard.press('Escape')
  await button('加入黑名单', card).click()
  await button('加入黑名单', dialog('加入黑名单')).click()
  await button('移出黑名单', card).waitFor()
  await page.mouse.click(5, 400)
  await card.waitFor({ state: 'detached' })
  await friendRow('深海鱼丸').waitFor({ state: 'detached' })

  await button('删除好友', friendRow('奶茶续命')).click()
  await button('删除', dialog('删除好友')).click()
  await friendRow('奶茶续命').waitFor({ state: 'detached' })

  await openChats()
  await button('黑名单').click()
  await button('移出黑名单', page.locator('.person-row', { hasText: '深海鱼丸' })).click()
  await dialog('黑名单 2').waitFor()
  await page.keyboard.press('Escape')
})

test('the drawer is dragged no narrower than its header, and keeps its width and its list when the server fails', async () => {
  await openChats()
  const handle = page.getByRole('separator', { name: '调整社交层宽度' })
  await handle.hover()
  await page.mouse.down()
  await page.mouse.move(WIDE.width - 50, 300)
  await page.mouse.up()
  const { width } = (await layer().boundingBox())!
  expect(width).toBeLessThan(400)
  expect(await page.locator('.social-header').evaluate((head) => head.scrollWidth - head.clientWidth)).toBe(0)

  const before = await listed()
  controls.refuseSockets(true)
  controls.next.fail('GET /conversations', { status: 400, message: '维护中' }, 99)
  await page.reload()
  await layer().getByText('维护中').waitFor()
  expect([await listed(), (await layer().boundingBox())!.width]).toEqual([before, width])
  // The list is held back first, because it also loads by itself and then removes the button.
  controls.next.clear()
  controls.next.hang('GET /conversations', Infinity)
  await button('重试', layer()).click()
  controls.next.clear()
  await layer().getByText('维护中').waitFor({ state: 'detached' })
  controls.refuseSockets(false)
})

test('in a narrow window the layer is a page, and the focus goes in and out with it', async () => {
  const mainIsInert = () => page.locator('.main-window').evaluate((main: HTMLElement) => main.inert)
  await page.getByRole('link', { name: '野球场' }).click()
  await page.setViewportSize(NARROW)
  await button('打开社交').waitFor()
  expect(await focused()).toContain('野球场')

  await page.locator('.rooms .room').first().waitFor()
  const roomAtEnd = await page.locator('.page').evaluate((end) => getComputedStyle(end).paddingBottom)
  const entry = (await button('打开社交').boundingBox())!
  expect(Number.parseFloat(roomAtEnd)).toBeGreaterThan(NARROW.height - entry.y)
  await expectFlawless('dark')

  await page.emulateMedia({ reducedMotion: 'no-preference' })
  await button('打开社交').press('Enter')
  await expect.poll(focused).toBe('返回主界面')
  expect(await mainIsInert()).toBe(true)
  await openChats()
  await expectFlawless('light')
  const close = (await button('关闭窗口', layer()).boundingBox())!
  expect(close.x + close.width).toBeLessThanOrEqual(NARROW.width)

  await row('一诺千斤').press('Enter')
  await expect.poll(focused).toBe('返回列表')
  await row('一诺千斤').waitFor({ state: 'hidden' })
  await page.keyboard.press('Enter')
  await expect.poll(focused).toContain('一诺千斤')

  await button('返回主界面').press('Enter')
  await expect.poll(focused).toBe('打开社交')
  expect(await mainIsInert()).toBe(false)
  await page.emulateMedia({ reducedMotion: 'reduce' })
})

test('a steward who signs in next sees nothing of that, handles a question, and writes to members', async () => {
  const composerHasFocus = () => expect.poll(() => page.locator('.chat-panel textarea:focus').count()).toBe(1)
  await page.setViewportSize(WIDE)
  await page.getByRole('link', { name: '个人中心' }).click()
  await button('退出登录 / 切换账号').click()
  await button('切换账号').click()
  await client.signIn(client.platform.accounts[3])
  await openChats()
  await button(/^待回复\s*1$/).click()
  await expect.poll(listed).toEqual(['南风知意 · 萤火联机社管家'])
  await row('南风知意 · 萤火联机社管家').click()
  await button('标记已处理').click()
  await page.getByText('已标记为已处理').waitFor()
  await button('返回列表').click()
  await button('全部').click()
  expect(await listed()).not.toContain('一诺千斤')

  await page.getByLabel(/^搜索会话/).fill('一诺')
  await button('与萤火联机社的一诺千斤发起会话').click()
  await composerHasFocus()

  await openFriends()
  await button('查看资料', friendRow('南风知意')).click()
  await button('管家聊天').click()
  await layer().getByRole('heading', { name: '南风知意 · 萤火联机社管家' }).waitFor()
  await composerHasFocus()
})
