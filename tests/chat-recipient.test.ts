import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { teammates } from '../dev/platform'
import { drawPng } from '../dev/platform/pictures/png'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 150_000, hookTimeout: 150_000 })

const friend = { nickname: '半糖去冰', userId: teammates[0]!.userId }
let client: Client
let page: Page
let me: number

const controls = () => client.platform.controls
const box = () => page.locator('.chat-panel textarea')
const button = (name: string) => page.getByRole('button', { name, exact: true })
const write = (words: string) => page.keyboard.type(words)
const addressee = (name: string) => page.getByPlaceholder(`发送给${name}`)
async function open(name: string) {
  await page.getByRole('navigation', { name: '社交导航' }).getByRole('button', { name: /^聊天/ }).click()
  await page.locator('.conversation-row', { hasText: name }).click()
}
const heard = (conversationId: number) => controls().chat.messages(conversationId).at(-1)?.body
const withFriend = () => controls().chat.direct(me, friend.userId)

/** Starts a gathering that the user hosts. The client then enters its room. */
async function beginGathering(title: string) {
  const { planGathering, startGathering } = controls().clubs
  const roomId = startGathering(planGathering(FIRST_CLUB, me, { playstyle_label: title }))
  await page.getByText('房间网络已建立').first().waitFor({ timeout: 60_000 })
  return roomId
}

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  me = client.platform.accounts[0]!.userId
  page = await client.signIn()
  controls().chat.say(friend.userId, withFriend(), '在吗')
  await vi.waitFor(() => expect(controls().isConnected(me)).toBe(true), 15_000)
})
beforeEach(async () => {
  await page.setViewportSize({ width: 1280, height: 800 })
  await open(friend.nickname)
  await addressee(friend.nickname).click()
})
afterAll(() => client.stop())

test('a room that opens and one that ends leave every word with whom it was meant for', async () => {
  await write('今晚')
  const roomId = await beginGathering('临时起意')
  // The dialog that was shown while the room loaded took the focus. It must give the focus back to the message.
  await page.locator('.chat-panel textarea:focus').waitFor()
  await write('打不打')
  await page.keyboard.press('Enter')
  await expect.poll(() => heard(withFriend())).toBe('今晚打不打')

  await addressee('临时起意').click()
  await write('等我')
  controls().teammates.dismiss(roomId)
  await page.getByText('这间房已经解散了').waitFor()
  await write('一下')
  expect(await box().inputValue()).toBe('等我一下')

  // The page of the clubs isn't used here, because it would open a club's channel.
  await page.getByRole('link', { name: '野球场' }).click()
  await addressee(friend.nickname).waitFor()
  expect(await box().inputValue()).toBe('')
  await open('临时起意')
  expect(await box().inputValue()).toBe('等我一下')
})

test('a channel that comes late waits for the end of the message', async () => {
  await page.getByRole('link', { name: '俱乐部' }).click()
  await button('方块建造局').waitFor()
  await open(friend.nickname)
  const opened = page.waitForResponse(/conversations.club/)
  controls().next.holdReply('POST /conversations/club/{clubID}')
  await button('方块建造局').click()
  await addressee(friend.nickname).click()
  await write('我在看')
  controls().next.clear()
  await opened
  await write('俱乐部')
  await page.keyboard.press('Enter')
  await expect.poll(() => heard(withFriend())).toBe('我在看俱乐部')
  await page.getByRole('heading', { name: '方块建造局', level: 2 }).waitFor()
})

test('a card that was opened from a conversation keeps it until the card is closed', async () => {
  await write('草稿')
  const roomId = await beginGathering('名片局')
  await page
    .locator('.chat-panel [data-key]')
    .getByRole('button', { name: /的资料$/ })
    .first()
    .click()
  await page.getByRole('dialog', { name: '用户资料' }).waitFor()
  expect(await box().inputValue()).toBe('草稿')
  await page.keyboard.press('Escape')
  await addressee('名片局').waitFor()
  controls().teammates.dismiss(roomId)
  await addressee('名片局').waitFor({ state: 'detached' })
  await open(friend.nickname)
  await box().fill('')
})

test('a picture goes to the conversation for which it was chosen, whatever opens meanwhile', async () => {
  await page.getByRole('link', { name: '俱乐部' }).click()
  await button('周末开黑团').waitFor()
  await open(friend.nickname)
  const opened = page.waitForResponse(/conversations.club/)
  controls().next.holdReply('POST /conversations/club/{clubID}')
  await button('周末开黑团').click()
  const choosing = page.waitForEvent('filechooser')
  await button('发送图片').click()
  const chooser = await choosing
  controls().next.clear()
  await opened
  await chooser.setFiles({ name: 'dusk.png', mimeType: 'image/png', buffer: drawPng('dusk', 800, 400) })
  await button('确认裁剪').click()
  await page.getByRole('dialog', { name: '发送图片' }).getByRole('button', { name: '发送' }).click()
  await expect.poll(() => controls().chat.messages(withFriend()).at(-1)?.kind).toBe('image')
})

test('a window that is narrowed keeps the message in sight, and a room that opens there shows itself', async () => {
  await write('我换个')
  await page.setViewportSize({ width: 480, height: 800 })
  await write('窗口')
  await page.keyboard.press('Enter')
  await expect.poll(() => heard(withFriend())).toBe('我换个窗口')

  await button('返回主界面').click()
  await page.getByRole('link', { name: '俱乐部' }).click()
  await beginGathering('再来一局')
  await button('退出房间').click()
  await page.getByRole('dialog', { name: '退出房间' }).waitFor()
})
