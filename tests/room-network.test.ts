import type { RoomNetLease } from '@vostrala/api/records/net'
import type { JSHandle } from 'playwright-core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MainWindowBridge, OverlayState, OverlayTarget } from '../bridge'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'

let client: Client
let bridge: JSHandle<MainWindowBridge>
/** What the main process has told the page. */
let heard: JSHandle<{ states: OverlayState[]; outcomes: string[] }>
let target: OverlayTarget

const [first, second] = [teammates[0]!, teammates[2]!]
const helper = () => client.helper!.script
const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 30_000 })
const shown = () => heard.evaluate(({ states }) => states.at(-1))
const players = async () => (await shown())?.peers.flatMap((peer) => (peer.entry ? [] : peer.virtualIp))

/** Calls the platform as the signed-in page does. */
const post = <Reply>(path: string, body: object): Promise<Reply> =>
  bridge.evaluate(
    async ({ app }, { path, body }) => {
      const [session, { overlayBackends }] = await Promise.all([app.getOnlineSession(), app.info()])
      const headers = {
        'Content-Type': 'application/json',
        Authorization: `Bearer ${session!.token}`,
        'X-Client-Online': session!.id,
        'X-Overlay-Backends': overlayBackends.join(','),
      }
      const init = { method: 'POST', headers, body: JSON.stringify(body) }
      const reply = await fetch(`https://api.vostrala.com/api/v1${path}`, init)
      if (!reply.ok) throw new Error(await reply.text())
      return reply.json()
    },
    { path, body },
  )

/** Signs in, opens a room with one teammate in it and takes the lease for its network. */
beforeEach(async () => {
  client = await startClient({ withHelper: true })
  const page = await client.signIn()
  bridge = await page.evaluateHandle<MainWindowBridge>('vostrala')
  heard = await bridge.evaluateHandle(({ overlay }) => {
    const told = { states: [] as OverlayState[], outcomes: [] as string[] }
    overlay.onStateChange((state) => told.states.push(state))
    overlay.onReport(({ outcome }) => told.outcomes.push(outcome))
    return told
  })
  const room = await post<{ id: number }>('/rooms', { title: '矿洞', game: '方块纪元', max_players: 8 })
  client.platform.controls.rooms.seat(room.id, first.userId)
  const lease = await post<RoomNetLease>(`/rooms/${room.id}/net/lease`, {})
  target = { roomId: String(room.id), lease, isHost: true }
})
afterEach(() => client.stop())

async function goOnline() {
  const state = await bridge.evaluate(({ overlay }, wanted) => overlay.want(wanted), target)
  expect(state).toMatchObject({ phase: 'preparing', roomId: target.roomId })
  await soon(async () => expect(await shown()).toMatchObject({ phase: 'online', virtualIp: '127.0.0.1' }))
}

test("a room's network comes up with the people who are in the room, and goes when it is left", async () => {
  await goOnline()
  expect(await players()).toEqual([first.virtualIp])
  await expect.poll(() => heard.evaluate(({ outcomes }) => outcomes)).toEqual(['online'])
  expect(await heard.evaluate(({ states }) => states.map(({ error }) => error))).toContain(
    '正在为组网放行防火墙',
  )

  client.platform.controls.rooms.seat(Number(target.roomId), second.userId)
  await soon(async () => expect(await players()).toEqual([first.virtualIp, second.virtualIp]))

  const left = await bridge.evaluate(({ overlay }, roomId) => overlay.leave(roomId), target.roomId)
  expect(left).toMatchObject({ phase: 'off', roomId: null })
  expect(helper().isCoreRunning()).toBe(false)
})

test('quitting takes the core down', async () => {
  await goOnline()
  expect(await client.quit()).toBe(0)
  const lastCalls = helper().calls.map(({ method }) => method)
  expect(lastCalls.slice(lastCalls.indexOf('StopOverlayForAttempt'))).toContain('Cleanup')
  expect(helper().isCoreRunning()).toBe(false)
})

test('quitting does not wait for a stop that hangs', async () => {
  await goOnline()
  helper().fail('StopOverlayForAttempt', 'hang', Infinity)
  const askedAt = performance.now()
  expect(await client.quit()).toBe(0)
  // Leaves time for a busy machine, but is far less than the 45 s that the stop itself would wait.
  expect(performance.now() - askedAt).toBeLessThan(20_000)
  expect(client.output()).toContain('[overlay] 退出清理超过 3000ms，放弃')
  expect(helper().isCoreRunning()).toBe(true)
})
