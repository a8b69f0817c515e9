import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startClient, type Client } from './client'
import { speech } from './voice/ear'
import { tapMediaLine } from './voice/media-line'
import { signIn, type User } from './voice/user'

// Voice that is interrupted by other events in the room.

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

const AUDIBLE = 0.01
const LAST_BIT = 1 / 32_768

const clients: Client[] = []
let folder: string
let host: User
let guest: User
let line: Awaited<ReturnType<typeof tapMediaLine>>
let roomId: number

const controls = () => host.client.platform.controls
const asHost = (route: string, body: object) => controls().teammates.call(host.id, route, body)
const hears = ({ ear }: User) => expect.poll(ear.level).toBeGreaterThan(AUDIBLE)
const hearsNothing = ({ ear }: User) => expect.poll(ear.level).toBeLessThan(LAST_BIT)

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), 'voice-'))
  const microphone = path.join(folder, 'speech.wav')
  await writeFile(microphone, speech())
  clients.push(await startClient({ microphone, withHelper: true }))
  clients.push(await startClient({ microphone, withHelper: true, beside: clients[0] }))
  line = await tapMediaLine(await clients[1]!.page())
  ;[host, guest] = await Promise.all([signIn(clients[0]!, 0), signIn(clients[1]!, 1)])

  roomId = controls().teammates.createRoom(host.id).id
  for (const { page } of [host, guest]) await page.evaluate(`location.hash = '#/room/${roomId}'`)
  for (const { bar } of [host, guest]) await bar.getByText('公共语音 · 语音已连接').waitFor()
})
afterAll(async () => {
  for (const client of clients.toReversed()) await client.stop()
  await rm(folder, { recursive: true, force: true })
})

test('opened while its owner is moved to another team and back, a microphone stays open', async () => {
  // The server keeps the claim from this first opening. The second opening below must replace it.
  await guest.openMicrophone()
  await guest.button('关闭麦克风').click()
  await guest.button('打开麦克风').waitFor()

  controls().stallSockets()
  // The guest stays in the same team, but gets a new membership in it, as after a move to another team and back.
  asHost(`PUT /rooms/${roomId}/members/${guest.id}/team`, { team_id: 0 })
  await guest.openMicrophone()
  controls().flow()
  const row = host.page
    .getByRole('region', { name: /^房间成员/ })
    .getByRole('listitem')
    .nth(1)
  await row.getByLabel('已开麦').waitFor()
  // The server sends this notice after its answer to the claim. Once the notice is shown, the answer has arrived.
  asHost(`POST /rooms/${roomId}/notice`, { notice: '都到齐了' })
  await guest.page.getByText('都到齐了').waitFor()
  expect(await guest.bar.getByRole('alert').count()).toBe(0)
  await hears(host)
})

test('who is muted in the middle of a word is silent for the others too', async () => {
  await guest.needMicrophone()
  asHost(`PATCH /friends/${guest.id}`, { remark: '阿橘' })
  await host.page.reload()
  await host.bar.getByText('阿橘 正在说话').waitFor()
  controls().teammates.mute(roomId, guest.id, true)
  await host.bar.getByText('语音已连接').waitFor()
  controls().teammates.mute(roomId, guest.id, false)
  // The test waits for the end of this mute, which the next test would otherwise mistake for its own.
  await guest.button('打开麦克风').waitFor()
})

test.each([
  ['before the media server hears of it', 'addTrack'],
  ['before the client hears of having opened it', 'trackPublished'],
])('muted while opening the microphone, %s, a member is not kept waiting', async (_case, signal) => {
  // After a mute, the microphone must be published again. The test interrupts that publishing.
  controls().teammates.mute(roomId, guest.id, true)
  await guest.button('房主已将你静音').waitFor()
  controls().teammates.mute(roomId, guest.id, false)
  await guest.button('打开麦克风').waitFor()
  line.hold()
  controls().stallSockets()
  if (signal === 'addTrack') controls().teammates.mute(roomId, guest.id, true)
  await guest.button('打开麦克风').click()
  await expect.poll(() => line.has(signal)).toBe(true)
  if (signal !== 'addTrack') controls().teammates.mute(roomId, guest.id, true)
  controls().flow()
  // The media client itself would give up only after ten seconds. The user must not wait that long.
  const inTime = { timeout: 8_000 }
  const deafen = guest.bar.getByRole('button', { name: /^耳机静音/, disabled: false })
  await Promise.all([guest.button('房主已将你静音').waitFor(inTime), deafen.waitFor(inTime)])
  line.deliver()

  controls().teammates.mute(roomId, guest.id, false)
  await guest.openMicrophone()
  await hears(host)
})

test('全员静音 closes the microphones; who may speak is up to the policy, and a host always may', async () => {
  await guest.needMicrophone()
  await host.openMicrophone()
  await host.page.getByRole('button', { name: '全员静音' }).click()
  await guest.bar.getByText('房主已关闭你的麦克风，需要发言时可以重新打开').waitFor()
  await hearsNothing(host)
  await hears(guest)
  await guest.openMicrophone()
  await hears(host)

  await host.page.getByRole('button', { name: '禁止自行解麦' }).click()
  await expect.poll(() => guest.button('房主已将你静音').isDisabled()).toBe(true)
  await hearsNothing(host)
  await host.bar.getByText('我 正在说话').waitFor()

  controls().teammates.leave(host.id)
  await guest.bar.getByText('你已成为房主，可以发言').waitFor()
  await guest.openMicrophone()
  await guest.bar.getByText('我 正在说话').waitFor()
})
