import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { ConsoleMessage } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startClient, type Client } from './client'
import { speech } from './voice/ear'

/**
 * Whether this is an expected message of the media client. The media client first tries an endpoint that the local
 * media server lacks, and it warns of fake devices and of a busy machine.
 */
function isOfMediaClient(message: ConsoleMessage) {
  const { url } = message.location()
  const isWayIn = `${message.text()} ${url}`.includes('/livekit/rtc/v1')
  return isWayIn || (message.type() === 'warning' && url.includes('/livekit-client'))
}

/** A client may report on its room's network just after leaving the room. The server then refuses the report. */
const isLateReport = (message: ConsoleMessage) =>
  message.text().includes('403') && /\/rooms\/\d+\/net\/(report|events|quality)$/.test(message.location().url)

/** Signs an account in at its own client. Errors and warnings from any of the client's pages go to `complaints`. */
async function sitDown(client: Client, place: number, complaints: string[]) {
  const account = client.platform.accounts[place]!
  const main = await client.page()
  // On a machine without a graphics card, animations are slow to draw, so the pages are told to avoid them.
  await main.emulateMedia({ reducedMotion: 'reduce' })
  const pages = main.context()
  pages.on('weberror', (error) => complaints.push(String(error.error())))
  pages.on('console', (message) => {
    const isComplaint = ['error', 'warning'].includes(message.type())
    if (isComplaint && !isOfMediaClient(message) && !isLateReport(message))
      complaints.push(`${message.text()} (${message.location().url})`)
  })
  const page = await client.signIn(account)
  return {
    ...account,
    client,
    page,
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    dialog: (name: string) => page.getByRole('dialog', { name, exact: true }),
    voice: page.getByRole('region', { name: '房间语音控制' }),
    network: page.getByRole('region', { name: '房间网络' }).getByRole('status'),
  }
}

test('one evening: a room, a friend who follows the invitation, voice, the game, a lost network, the end', async () => {
  const clients: Client[] = []
  onTestFinished(async () => {
    for (const client of clients.toReversed()) await client.stop()
  })
  const guestsClient = await startClient({ withHelper: true })
  const microphone = path.join(guestsClient.folder, 'speech.wav')
  clients.push(guestsClient)
  await writeFile(microphone, speech())
  const hostsClient = await startClient({
    withHelper: true,
    platform: 'win32',
    microphone,
    beside: guestsClient,
  })
  clients.push(hostsClient)
  const complaints: string[] = []
  const [host, guest] = await Promise.all([
    sitDown(hostsClient, 0, complaints),
    sitDown(guestsClient, 1, complaints),
  ])
  const { controls } = guestsClient.platform

  await host.page.getByRole('link', { name: '野球场', exact: true }).click()
  await host.button('创建房间').click()
  await host.dialog('创建房间').getByLabel('房间名').fill('今晚开岛')
  await host.page.getByRole('combobox', { name: '游戏', exact: true }).click()
  await host.page.getByRole('option', { name: '群岛争霸' }).click()
  await host.button('创建并进入').click()
  await host.network.getByText('房间网络已建立').waitFor()

  await host.button('邀请').click()
  const invitation = host.dialog('邀请上车')
  await invitation.getByRole('button', { name: guest.nickname }).click()
  await invitation.getByRole('button', { name: '发送邀请' }).click()
  await invitation.getByText('已发出 1 个邀请').waitFor()
  await invitation.getByRole('button', { name: '关闭邀请' }).click()

  const social = guest.page.getByRole('navigation', { name: '社交导航' })
  await social.getByRole('button', { name: /^聊天/ }).click()
  await guest.page.locator('.conversation-row', { hasText: host.nickname }).click()
  await guest.page
    .locator('.invite-message', { hasText: '今晚开岛' })
    .getByRole('button', { name: '上车' })
    .click()
  await guest.network.getByText('房间网络已建立').waitFor()

  await host.voice.getByRole('button', { name: /^打开麦克风/ }).click()
  await guest.voice.getByText(`${host.nickname} 正在说话`).waitFor()

  await host.client.desktop.setSchemeOwner('steam', 'Steam')
  await host.button('启动游戏').click()
  await expect.poll(() => host.client.desktop.opened()).toContain('steam://launch/731180/dialog')

  const { script } = guest.client.helper!
  // The network must not come back before the page has shown "正在连接".
  script.deadRungs.add('direct')
  script.crashCore()
  await guest.network.getByText('正在连接').waitFor()
  script.deadRungs.clear()
  await guest.network.getByText('房间网络已建立').waitFor()

  controls.jumpClock(2 * 60 * 60_000)
  await guest.button('退出房间').click()
  await guest.dialog('退出房间').getByRole('button', { name: '退出房间' }).click()
  await guest
    .dialog('本局收获')
    .getByText(/在线 2 小时/)
    .waitFor()
  await guest.dialog('本局收获').getByText('知道了').click()
  const rating = guest.dialog('这一局怎么样？')
  await rating.getByRole('button', { name: '5 分', exact: true }).click()
  await rating.getByRole('button', { name: '提交评价' }).click()
  await rating.waitFor({ state: 'detached' })

  await host.button('退出房间').click()
  await host.dialog('退出房间').getByRole('button', { name: /^退出/ }).first().click()
  await host.dialog('本局收获').getByText('知道了').click()

  expect(complaints).toEqual([])
  expect([...controls.unknownRoutes]).toEqual([])
}, 240_000)
