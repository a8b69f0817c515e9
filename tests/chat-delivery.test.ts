import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { teammates, type Controls, type DemoAccount } from '../dev/platform'
import { startClient, type Client } from './client'

let client: Client
let other: Client
let page: Page
let otherPage: Page
let controls: Controls
let me: DemoAccount
let friend: DemoAccount

beforeAll(async () => {
  // These tests need a tray. The client has one on Windows, but not on the system that runs them.
  client = await startClient({ platform: 'win32' })
  other = await startClient({ beside: client })
  controls = client.platform.controls
  ;[me, friend] = client.platform.accounts as [DemoAccount, DemoAccount]
  ;[page, otherPage] = await Promise.all([client.signIn(me), other.signIn(friend)])
})
afterAll(async () => {
  await other?.stop()
  await client?.stop()
})

/** The socket comes back after up to 16 s. */
const patiently = { timeout: 60_000 }

const rowOf = (on: Page, label: string) => on.locator('.conversation-row', { hasText: label })
const failed = (on: Page) => on.locator('.stream button[aria-label^=发送失败]')
const pending = (on: Page) => on.locator('.stream [aria-label=发送中]')

const openList = (on: Page) =>
  on.getByRole('navigation', { name: '社交导航' }).getByRole('button', { name: /^聊天/ }).click()

async function openChat(on: Page, label: string) {
  await openList(on)
  await rowOf(on, label).click()
  await on.locator('.stream .message').first().waitFor()
}

/** The numbered lines in the open conversation, from the top. */
const linesOn = async (on: Page) => (await on.locator('.stream').textContent())!.match(/[甲乙]\d{3}/g) ?? []

/** Types the lines inside the page, faster than the server answers, so that the messages queue up. */
const writeLines = (on: Page, writer: string, from: number, to: number) =>
  on.locator('.composer textarea').evaluate(
    async (field, lines) => {
      field.focus()
      for (const line of lines) {
        document.execCommand('insertText', false, line)
        field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
        // The client empties the field in a microtask. Without this wait, the next line would be added to the old one.
        await Promise.resolve()
      }
    },
    Array.from({ length: to - from + 1 }, (_, at) => writer + String(from + at).padStart(3, '0')),
  )

async function unreadInTray() {
  const { toolTip } = (await client.desktop.tray())!
  return Number(/(\d+) 条未读/.exec(toolTip)?.[1] ?? 0)
}

test('200 messages from both sides survive a cut socket, lost answers and an outage: each once, in order', async () => {
  const both = [page, otherPage]
  const id = controls.chat.direct(me.userId, friend.userId)
  const stored = () => controls.chat.messages(id).flatMap(({ body }) => body.match(/[甲乙]\d{3}/) ?? [])
  const write = (from: number, to: number) =>
    Promise.all([writeLines(page, '甲', from, to), writeLines(otherPage, '乙', from, to)])
  const settled = () =>
    Promise.all(both.map((on) => expect.poll(() => pending(on).count(), patiently).toBe(0)))
  await Promise.all([openChat(page, friend.nickname), openChat(otherPage, me.nickname)])

  await write(1, 15)
  await settled()
  // Without a socket, the first user misses more than a page of messages, and must send over HTTP.
  controls.refuseSockets(true)
  controls.closeSocket(me.userId, 1011)
  await writeLines(otherPage, '乙', 16, 75)
  await settled()
  await writeLines(page, '甲', 16, 65)
  controls.refuseSockets(false)
  await settled()

  controls.chat.loseAnswers(me.userId, 3)
  controls.chat.loseAnswers(friend.userId, 3)
  await Promise.all([writeLines(page, '甲', 66, 85), writeLines(otherPage, '乙', 76, 85)])
  await settled()
  controls.down()
  await write(86, 90)
  await settled()
  for (const on of both) expect(await failed(on).count()).toBeGreaterThanOrEqual(5)
  controls.up()
  await write(91, 100)
  await settled()

  for (const on of both) {
    // Clicks one button at a time: others may disappear, because their messages turn out to be sent.
    const retryFirst = () =>
      failed(on).evaluateAll((buttons: HTMLElement[]) => (buttons[0]?.click(), buttons.length))
    await expect.poll(retryFirst, patiently).toBe(0)
  }
  await settled()
  expect([stored().length, new Set(stored()).size]).toEqual([200, 200])
  for (const on of both) await expect.poll(() => linesOn(on), patiently).toEqual(stored())
}, 240_000)

test('while the window is away a card announces a message and leads to it, and the tray counts it', async () => {
  const teammate = teammates[1]!.userId
  const id = controls.chat.direct(teammate, me.userId)
  await expect.poll(() => controls.isConnected(me.userId), patiently).toBe(true)
  await expect
    .poll(() => controls.chat.row(controls.chat.direct(me.userId, friend.userId), me.userId).unread)
    .toBe(0)
  const before = await unreadInTray()
  const mainWindow = async () =>
    (await client.desktop.windows()).find(({ url }) => url.includes('/index.html'))!
  await client.desktop.closeWindow((await mainWindow()).id)
  await expect.poll(mainWindow).toMatchObject({ isVisible: false })

  let said = 0
  // A card must load within 10 s and soon disappears. On a busy machine the teammate has to write again.
  await vi.waitFor(
    async () => {
      controls.chat.say(teammate, id, '九点开黑，就差你了')
      said += 1
      await expect.poll(unreadInTray).toBe(before + said)
      const card = await client.page('notification-card.html')
      await card.getByText('九点开黑，就差你了').hover()
      await card.getByRole('button', { name: /^打开.*阿橘的会话$/ }).click()
    },
    { timeout: 90_000 },
  )

  await page.locator('.stream').getByText('九点开黑，就差你了').last().waitFor()
  expect(await mainWindow()).toMatchObject({ isVisible: true })
  await expect.poll(unreadInTray).toBe(before)
  await expect.poll(() => controls.chat.row(id, me.userId).unread).toBe(0)
}, 180_000)

test('a press opens its conversation although messages move the list meanwhile', async () => {
  // With animation, the pressed row would stay under the pointer for a moment, and the test would prove nothing.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await openList(page)
  const labels = page.locator('.conversation-row .label')
  const pressed = (await labels.nth(2).textContent())!
  const before = await unreadInTray()
  await labels.nth(2).hover()
  await page.mouse.down()
  for (const { userId } of teammates.slice(3, 5))
    controls.chat.say(userId, controls.chat.direct(userId, me.userId), '在吗')
  await expect.poll(unreadInTray).toBe(before + 2)
  await page.mouse.up()
  await page.getByPlaceholder(`发送给${pressed}`).waitFor()
})

test('after a restart the list is there although the platform gives none', async () => {
  const list = () => page.locator('.conversation-row .label, .conversation-row .summary').allTextContents()
  await openList(page)
  const before = await list()
  expect(before).toContain('九点开黑，就差你了')

  controls.next.fail('GET /conversations', { status: 503 }, Infinity)
  controls.refuseSockets(true)
  await client.restart()
  page = await client.page()
  await openList(page)
  await expect.poll(list).toEqual(before)
  expect(controls.isConnected(me.userId)).toBe(false)
})
