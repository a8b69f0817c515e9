/*
 * Three tests drive one signed-in page with a clock that can be skipped ahead, so that the
 * client's long waits pass quickly. `controls` decides which requests get no answer and tells how
 * the platform sees the user, while `page` tells what the user sees. The tests depend on their
 * order: the second creates the room that the third tries to join.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { teammates, type Controls } from '../../dev/platform'
import { startClient, type Client } from '../client'
import { holdClock } from '../clock'

vi.setConfig({ testTimeout: 90_000, hookTimeout: 90_000 })

let client: Client
let controls: Controls
let page: Page
let clock: Awaited<ReturnType<typeof holdClock>>
let me: number

const isConnected = () => controls.isConnected(me)
/**
 * This is `null` while the platform has no seat for the user.
 */
const seat = () => controls.teammates.roomOf(me)
const room = (title: string) => page.getByRole('article', { name: title })

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  controls = client.platform.controls
  me = client.platform.accounts[0]!.userId
  clock = await holdClock(client)
  page = await client.signIn()
  page.setDefaultTimeout(30_000)
})
afterAll(() => client.stop())

test('a realtime service that falls silent is left for another connection, and so is one without a welcome', async () => {
  await expect.poll(isConnected).toBe(true)
  // The client takes silence for a fault only if the service has answered a ping before, so one ping is answered first.
  await clock.skip(35)
  // The hang is set before the sockets fall silent, so that the next attempt to connect runs into
  // it. When `struck` reaches 1, the client has left the silent connection and tried another.
  controls.next.hang('ctl.auth')
  controls.stallSockets()
  await clock.skip(95)
  await expect.poll(controls.next.struck).toBe(1)
  expect(isConnected()).toBe(false)
  // The new connection gets no welcome, so the client must leave it too. The hang holds back one
  // attempt only, which is why the next one succeeds before `clear` is called.
  await clock.skip(35)
  await expect.poll(isConnected).toBe(true)
  controls.push(me, { type: 'push.event.reminder', title: '周末杯' })
  await page.getByText('「周末杯」').waitFor()
  controls.next.clear()
  controls.flow()
})

test('who tries again is not kept waiting for what the client has asked by itself', async () => {
  controls.next.drop('GET /rooms', Infinity)
  await page.getByRole('link', { name: '野球场', exact: true }).click()
  await expect.poll(controls.next.struck).toBe(1)
  await clock.skip(31)
  const retry = page.locator('.lobby').getByRole('button', { name: '重试' })
  await retry.waitFor()
  // The new room makes the client ask for the list by itself. A count above 1 shows that this
  // request was dropped as well, so the click on retry follows a request that the user has not
  // made.
  controls.teammates.createRoom(teammates[0]!.userId)
  await expect.poll(controls.next.struck).toBeGreaterThan(1)
  controls.next.clear()
  await retry.click()
  await room('熟人局').waitFor()
})

test('who has given up on a room is not seated by an answer that comes late', async () => {
  // Ends all requests that the previous test has left waiting.
  controls.next.clear()
  await page.reload()
  await page.getByRole('link', { name: '野球场', exact: true }).click()
  await room('熟人局').getByRole('link', { name: '加入' }).click()
  await page.getByLabel('房间密码', { exact: true }).fill('8888')
  controls.next.holdReply('POST /rooms/{id}/join')
  await page.keyboard.press('Enter')
  // The platform has given the seat while its answer is held back. Cancelling any earlier would
  // not test a late answer.
  await expect.poll(seat).not.toBeNull()
  await page.getByRole('dialog').getByRole('button', { name: '取消' }).click()
  controls.next.clear()
  // The seat must be given up on the platform too, not just disappear from the page.
  await expect.poll(seat).toBeNull()
  await room('熟人局').getByRole('link', { name: '加入' }).waitFor()
  expect(await page.getByRole('region', { name: '房间语音控制' }).count()).toBe(0)
})
