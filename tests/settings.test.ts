/*
 * Takes one running client through its settings page and then looks for the effects elsewhere: in
 * a voice room, after a refused request, in the desktop windows, after a restart and for a second
 * account. The single test is one long sequence, so `client`, `page` and the chosen values carry
 * over from step to step and later checks rely on earlier choices. `beforeAll` writes a sound file
 * that serves as the microphone, and `afterAll` stops the client before it deletes the folder with
 * that file.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'
import { attachEar, speech } from './voice/ear'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

let folder: string
let client: Client
let page: Page

/**
 * A function, because `client` gets its value in `beforeAll`, after this line has run.
 */
const controls = () => client.platform.controls
const open = (address: string) => page.evaluate((hash) => void (location.hash = hash), address)
/**
 * Matches the start of the name, because the name goes on with the current value, as in
 * 谁可以向我发送好友申请：所有人. An argument that includes the value therefore also checks what is selected.
 */
const select = (name: string) => page.getByRole('combobox', { name: new RegExp(`^${name}`) })
async function choose(name: string, option: string) {
  await select(name).click()
  await page.getByRole('option', { name: option, exact: true }).click()
}
/** Presses the side button with which a mouse goes back in the history. */
async function pressMouseBack() {
  // Playwright's own mouse has a left, a right and a middle button, so the back button has to go
  // through the DevTools protocol.
  const input = await page.context().newCDPSession(page)
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await input.send('Input.dispatchMouseEvent', { type, button: 'back', clickCount: 1, x: 300, y: 300 })
}
/** The values of the page's selects and switches. */
const shown = () =>
  page.evaluate(() => [
    ...[...document.querySelectorAll('[role=combobox]')].map((one) => one.textContent!.trim()),
    ...[...document.querySelectorAll<HTMLInputElement>('[role=switch]')].map((one) => one.checked),
  ])

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), 'settings-'))
  const microphone = path.join(folder, 'speech.wav')
  await writeFile(microphone, speech())
  client = await startClient({ microphone, withHelper: true, platform: 'win32' })
  page = await client.signIn()
})
afterAll(async () => {
  await client.stop()
  await rm(folder, { recursive: true, force: true })
})

test('what is set here holds in the room, in the chat and on the desktop, and after a restart', async () => {
  const { userId } = client.platform.accounts[0]!
  const ear = await attachEar(page)
  await page.reload()
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
  await open('#/profile')

  await choose('麦克风', 'Fake Audio Input 2')
  await choose('语音激活', '人声触发')
  await page.getByRole('button', { name: '测试麦克风' }).click()
  await page.locator('.level-meter .open').waitFor()
  await choose('语音激活', '按键说话')
  await page.getByText('等待按住 V，观察音量条是否变绿').waitFor()
  await page.getByRole('button', { name: '停止测试' }).click()
  // Ending the test must release the microphone too, not just hide the meter.
  await expect.poll(ear.liveCaptures).toBe(0)
  await page.getByRole('button', { name: '更改说话按键' }).click()
  await pressMouseBack()
  await page.getByRole('button', { name: '更改说话按键' }).getByText('鼠标侧键 1').waitFor()
  await page.getByRole('switch', { name: '语音小窗' }).click()

  const room = controls().teammates.createRoom(userId)
  await open(`#/room/${room.id}`)
  const bar = page.getByRole('region', { name: '房间语音控制' })
  await bar.getByRole('button', { name: /^打开麦克风/ }).click({ timeout: 60_000 })
  await bar.getByRole('button', { name: '关闭麦克风', exact: true }).waitFor()
  // Evaluated as a string in the page, where `probes` lives. It finds the capture that is still
  // live, whose label must be the device chosen on the settings page.
  const captured = "probes.captures.find(({ readyState }) => readyState === 'live')?.label"
  expect(await page.evaluate(captured)).toBe('Fake Audio Input 2')
  // The back button is the talk key by now, so it must not leave the room. The address is compared
  // after the key has also been held and released.
  await pressMouseBack()
  await client.desktop.holdMouseButton(3, true)
  await bar.getByText('我 正在说话').waitFor()
  await client.desktop.holdMouseButton(3, false)
  expect(page.url()).toContain(`#/room/${room.id}`)
  const windowOf = async (address: string) =>
    (await client.desktop.windows()).find(({ url }) => url.includes(address))
  await expect.poll(() => windowOf('voice-widget')).toMatchObject({ isVisible: true })

  await open('#/profile')
  await choose('发送消息', 'Ctrl+Enter')
  await page.getByPlaceholder('（Ctrl+Enter 发送）').waitFor()
  // The refused choice must fall back to 所有人 on the page. The same choice is then made again and
  // goes through, which the values collected below confirm.
  controls().next.fail('PATCH /social/preferences', { status: 400, message: '暂时不能修改' })
  await choose('谁可以向我发送好友申请', '没有人')
  await page.getByRole('alert').getByText('暂时不能修改').waitFor()
  await select('谁可以向我发送好友申请：所有人').waitFor()
  await choose('谁可以向我发送好友申请', '没有人')

  await choose('通知显示位置', '左上角')
  const { id } = (await windowOf('/index.html'))!
  await client.desktop.closeWindow(id)
  const peer = teammates[1]!.userId
  // A card soon closes by itself. A busy machine may miss it, so each try sends another message.
  await expect
    .poll(async () => {
      controls().chat.say(peer, controls().chat.direct(peer, userId), '九点开黑')
      return windowOf('notification-card')
    })
    .toMatchObject({ isVisible: true, bounds: { x: 16, y: 16 } })

  const before = await shown()
  expect(before).toContain('没有人')
  controls().teammates.dismiss(room.id)
  await client.restart()
  page = await client.page()
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
  await open('#/profile')
  await expect.poll(shown).toEqual(before)

  // Only the setting for friend requests belongs to the account. The next account finds all others unchanged.
  await page.getByRole('button', { name: '退出登录 / 切换账号' }).click()
  await page.getByRole('button', { name: '切换账号', exact: true }).click()
  await client.signIn(client.platform.accounts[1])
  await open('#/profile')
  // Expects the old list with 没有人 turned back into 所有人, so `['没有人', true]` becomes `['所有人',
  // true]`.
  await expect.poll(shown).toEqual(before.map((value) => (value === '没有人' ? '所有人' : value)))
})
