import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'
import { speech } from './voice/ear'
import { signIn, type User } from './voice/user'

// All tests share two clients. The guest's runs as on a Mac, which asks for the microphone and has its own talk key.

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

declare const vostrala: MainWindowBridge

const AUDIBLE = 0.01
/** When silence is sent, the decoder may leave a rounding error below the smallest step of a sample. */
const LAST_BIT = 1 / 32_768
const MAC_KEY_V = 9

const clients: Client[] = []
let folder: string
let host: User
let guest: User
let roomId: number

const controls = () => host.client.platform.controls
const hears = ({ ear }: User) => expect.poll(ear.level).toBeGreaterThan(AUDIBLE)
const playsNothing = ({ ear }: User) => expect.poll(ear.level).toBe(0)
const hearsNothing = ({ ear }: User) => expect.poll(ear.level).toBeLessThan(LAST_BIT)
const inMedia = ({ id }: User) =>
  controls()
    .media.members()
    .find(({ identity }) => identity === `u-${id}`)

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), 'voice-'))
  const microphone = path.join(folder, 'speech.wav')
  await writeFile(microphone, speech())
  clients.push(await startClient({ microphone, withHelper: true }))
  clients.push(await startClient({ microphone, withHelper: true, platform: 'darwin', beside: clients[0] }))
  ;[host, guest] = await Promise.all([signIn(clients[0]!, 0), signIn(clients[1]!, 1)])

  roomId = controls().teammates.createRoom(host.id).id
  for (const { page } of [host, guest]) await page.evaluate(`location.hash = '#/room/${roomId}'`)
  for (const { page } of [host, guest]) {
    await page.getByRole('status').getByText('房间网络已建立').waitFor({ timeout: 60_000 })
  }
  await guest.bar.getByText('公共语音 · 语音已连接').waitFor()
})
afterAll(async () => {
  for (const client of clients.toReversed()) await client.stop()
  await rm(folder, { recursive: true, force: true })
})

test('a refused and a missing microphone each get their message', async () => {
  await guest.client.desktop.setMediaAccess('microphone', 'denied')
  await guest.button('打开麦克风').click()
  await guest.bar.getByRole('alert').getByText('没有麦克风权限，请在系统设置中允许访问').waitFor()
  await guest.button('打开系统设置').click()
  await expect.poll(() => guest.client.desktop.opened()).toContainEqual(expect.stringContaining('Microphone'))

  await guest.client.desktop.setMediaAccess('microphone', 'granted')
  await guest.ear.unplug()
  await guest.button('打开麦克风').click()
  await guest.page.getByRole('dialog', { name: '使用手机加入语音' }).waitFor()
  await guest.page.keyboard.press('Escape')
  await guest.ear.plugIn()
})

test('they hear each other, and who speaks shows in the bar, the member list and the widget', async () => {
  const voiceWidget = { enabled: true, hideWhenSilent: false, clickThrough: false, transparent: false }
  await host.page.evaluate((voiceWidget) => vostrala.prefs.set({ voiceWidget }), voiceWidget)
  const widget = await host.client.page('voice-widget.html')

  await host.openMicrophone()
  await hears(guest)
  await guest.bar.getByText(/正在说话$/).waitFor()
  await host.button('关闭麦克风').click()
  await playsNothing(guest)

  await guest.openMicrophone()
  await hears(host)
  await guest.bar.getByText('我 正在说话').waitFor()
  await widget.locator('.row').nth(1).getByLabel('正在说话').waitFor()
  const row = host.page
    .getByRole('region', { name: /^房间成员/ })
    .getByRole('listitem')
    .nth(1)
  await row.getByLabel('已开麦').waitFor()
  await row.locator('.active').waitFor()
})

test("deafening, the headphones' volume and a member's volume act on what is played", async () => {
  await guest.needMicrophone()
  await host.button('耳机静音（同时关闭麦克风）').click()
  await playsNothing(host)
  await host.button('取消耳机静音').click()
  await hears(host)

  await host.page.getByRole('slider', { name: '耳机音量' }).fill('0')
  await playsNothing(host)
  await host.page.getByRole('slider', { name: '耳机音量' }).dblclick()
  await hears(host)

  await host.page.getByRole('button', { name: /的麦克风音量$/ }).click()
  const volume = host.page.getByRole('slider', { name: /的麦克风音量$/ })
  await volume.fill('200')
  await expect.poll(host.ear.level).toBeGreaterThan(5 * AUDIBLE)
  await volume.fill('1')
  await expect.poll(host.ear.level).toSatisfy((level: number) => level > LAST_BIT && level < AUDIBLE / 2)
  await volume.fill('100')
  await host.page.keyboard.press('Escape')
  await hears(host)
})

test('a deafened user hears not an instant of somebody who arrives speaking; who leaves speaks no more', async () => {
  await guest.needMicrophone()
  await host.button('耳机静音（同时关闭麦克风）').click()
  await playsNothing(host)
  const peak = await host.ear.watchPeak()
  const secondsPlayed = () =>
    host.page.locator('audio').evaluateAll((all: HTMLAudioElement[]) => all.map((one) => one.currentTime))
  const { userId } = teammates[0]!
  controls().teammates.join(roomId, userId)
  await controls().teammates.speak(userId)
  await expect.poll(async () => (await secondsPlayed())[1]).toBeGreaterThan(1)
  expect(await peak()).toBe(0)

  await host.bar.getByText(/、.+ 正在说话$/).waitFor()
  controls().teammates.leave(userId)
  await expect.poll(secondsPlayed).toHaveLength(1)
  // The teammate has left in the middle of a word. Only the guest is still speaking.
  await host.bar.getByText(/^[^、]+ 正在说话$/).waitFor()
  await host.button('取消耳机静音').click()
  await hears(host)
})

test("the microphone's volume acts on what is sent", async () => {
  await guest.needMicrophone()
  await guest.button('关闭麦克风').hover()
  const volume = guest.page.getByRole('slider', { name: '麦克风音量', exact: true })
  await volume.fill('0')
  await hearsNothing(host)
  await volume.fill('100')
  await hears(host)
})

test('another team is not heard, and the microphone comes along', async () => {
  await guest.needMicrophone()
  controls().teammates.call(host.id, `POST /rooms/${roomId}/teams`, { user_id: guest.id })
  await expect.poll(() => inMedia(guest)?.channel).not.toBeOneOf([undefined, inMedia(host)!.channel])
  await guest.bar.getByText('我 正在说话').waitFor()
  await playsNothing(host)

  controls().teammates.call(host.id, `PUT /rooms/${roomId}/members/${guest.id}/team`, { team_id: 0 })
  await hears(host)
})

test("the host's mute holds, also through a new start of the page", async () => {
  controls().teammates.mute(roomId, guest.id, true)
  await guest.bar.getByRole('alert').getByText('房主已将你静音').waitFor()
  await playsNothing(host)
  await guest.page.reload()
  await expect.poll(() => guest.button('房主已将你静音').isDisabled()).toBe(true)

  controls().teammates.mute(roomId, guest.id, false)
  await guest.openMicrophone()
  await hears(host)
})

test('a cut connection comes back with the microphone as it was; one ended for good offers a retry', async () => {
  await guest.needMicrophone()
  const cut = async () => {
    // The first request of the new connection gets no answer until the page has shown that it connects again.
    controls().next.hang('GET /livekit/rtc/v1/validate')
    controls().media.cut(guest.id)
    await guest.bar.and(guest.page.locator('.reconnecting')).waitFor()
    controls().next.clear()
    await guest.bar.and(guest.page.locator('.connected')).waitFor()
  }
  await cut()
  await guest.button('关闭麦克风').waitFor()
  await expect.poll(() => inMedia(guest)?.tracks[0]?.packets).toBeGreaterThan(50)
  await hears(host)

  await guest.button('关闭麦克风').click()
  await cut()
  await expect.poll(() => inMedia(guest)?.tracks).toMatchObject([{ muted: true }])
  await playsNothing(host)

  controls().media.remove(guest.id)
  await guest.bar.getByRole('alert').waitFor()
  expect(await guest.ear.liveCaptures()).toBe(0)
  // The retry meets a server that is too busy to answer the first request.
  controls().next.hang('GET /livekit/rtc/v1/validate')
  await guest.button('重试连接语音').click()
  await guest.openMicrophone()
  await hears(host)
})

test('an unplugged microphone is told, and works again when it is back', async () => {
  await guest.needMicrophone()
  await guest.ear.unplug()
  await guest.bar.getByText('没有检测到麦克风，请连接麦克风或耳机后重试').waitFor()
  await playsNothing(host)
  await guest.ear.plugIn()
  await guest.openMicrophone()
  await hears(host)
})

test('push-to-talk, with noise suppression, sends only while the key is held', async () => {
  await guest.page.evaluate(() => {
    localStorage.setItem('vostrala.voice.gateMode', 'push-to-talk')
    localStorage.setItem('vostrala.voice.noiseSuppression', 'enhanced')
  })
  await guest.page.reload()
  await guest.openMicrophone()
  await expect.poll(() => inMedia(guest)?.tracks[0]?.packets).toBeGreaterThan(10)
  await hearsNothing(host)

  const holdKey = (isDown: boolean) => guest.client.desktop.holdKey(MAC_KEY_V, isDown)
  await holdKey(true)
  await hears(host)
  // If the noise suppressor hadn't loaded, a notice would say so.
  expect(await guest.bar.getByRole('status').count()).toBe(0)
  await holdKey(false)
  await hearsNothing(host)

  controls().media.cut(guest.id)
  await expect.poll(() => inMedia(guest)?.tracks[0]?.packets).toBeGreaterThan(10)
  await hearsNothing(host)
  await holdKey(true)
  await hears(host)
  await guest.client.desktop.power('lock-screen')
  await hearsNothing(host)
})

test('after leaving the room or signing out nothing is captured any more', async () => {
  await guest.needMicrophone()
  await host.openMicrophone()
  expect([await host.ear.liveCaptures(), await guest.ear.liveCaptures()]).toEqual([1, 1])

  await guest.page.getByRole('link', { name: '个人中心' }).click()
  await guest.page.getByRole('button', { name: '退出登录 / 切换账号' }).click()
  await guest.page.getByRole('button', { name: '退出房间并登出' }).click()
  await expect.poll(guest.ear.liveCaptures).toBe(0)

  await host.page.getByRole('button', { name: '退出房间', exact: true }).click()
  await host.page.getByRole('dialog', { name: '退出房间' }).getByRole('button', { name: /^退出/ }).click()
  await expect.poll(host.ear.liveCaptures).toBe(0)
  await expect.poll(() => controls().media.members()).toEqual([])
  expect(await host.page.locator('audio').count()).toBe(0)
})
