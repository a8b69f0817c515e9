import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

let client: Client
let main: Page

const [host, guest] = [teammates[0]!.userId, teammates[1]!.userId]
const widgetWindow = async () =>
  (await client.desktop.windows()).find(({ url }) => url.includes('voice-widget'))
const prefs = () =>
  main.evaluateHandle(() => (window as unknown as { vostrala: MainWindowBridge }).vostrala.prefs)

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  main = await client.signIn()
})
afterAll(() => client.stop())

test('the widget shows the team and who speaks while the user is in a room, and is still on after a restart', async () => {
  const team = client.platform.controls.teammates
  const voiceWidget = { enabled: true, hideWhenSilent: false, clickThrough: false, transparent: false }
  await (await prefs()).evaluate((saved, voiceWidget) => saved.set({ voiceWidget }), voiceWidget)
  let widget = await client.page('voice-widget.html')
  await widget.getByText('未连接语音').waitFor()
  expect((await widgetWindow())!.isVisible).toBe(false)

  const room = team.createRoom(host, { title: '小窗之夜' })
  team.join(room.id, guest)
  await main.evaluate((id) => (location.hash = `#/room/${id}`), room.id)
  await expect.poll(() => widget.locator('.row:not(.empty)').count()).toBe(3)
  await expect
    .poll(widgetWindow)
    .toMatchObject({ isVisible: true, isFocused: false, bounds: { height: 134 } })

  const waves = (row: number) => widget.locator('.row').nth(row).getByLabel('正在说话').count()
  await team.speak(guest)
  await expect.poll(() => waves(1)).toBe(1)
  expect(await waves(0)).toBe(0)
  await team.speak(guest, false)
  await expect.poll(() => waves(1)).toBe(0)

  const { id } = (await widgetWindow())!
  await client.desktop.dragWindow(id, { x: 400, y: 300 })
  const replaced = widget.waitForEvent('close')
  await (
    await prefs()
  ).evaluate((saved, voiceWidget) => saved.set({ voiceWidget }), { ...voiceWidget, transparent: true })
  await replaced
  widget = await client.page('voice-widget.html')
  await expect
    .poll(widgetWindow)
    .toMatchObject({ isVisible: true, transparent: true, bounds: { x: 400, y: 300 } })
  const background = () =>
    widget.locator('.widget').evaluate((panel) => getComputedStyle(panel).backgroundColor)
  await widget.locator('.transparent').waitFor()
  expect(await background()).toBe('rgba(0, 0, 0, 0)')
  await client.desktop.setCursor({ x: 420, y: 320 })
  await expect.poll(background).toBe('rgba(16, 23, 37, 0.78)')

  team.call(guest, `POST /rooms/${room.id}/teams`)
  await expect.poll(() => widget.locator('.row').count()).toBe(2)
  team.dismiss(room.id)
  await expect.poll(widgetWindow).toMatchObject({ isVisible: false })

  await client.restart()
  await expect.poll(widgetWindow).toMatchObject({ transparent: true, bounds: { x: 400, y: 300 } })
})
