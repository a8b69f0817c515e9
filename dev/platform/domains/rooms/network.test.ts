import type { NetQualityRows } from '@vostrala/api/records/net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startPlatform, teammates } from '../..'
import { connect, enter } from '../../client'

test("every 5 s a room's members hear of all its links, graded up to 4", async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const platform = await startPlatform()
  onTestFinished(async () => {
    await platform.stop()
    vi.useRealTimers()
  })
  const { controls, accounts } = platform
  const me = accounts[0]!
  const session = await enter(platform, me)
  const socket = connect(platform, session)
  await expect.poll(() => controls.isConnected(me.userId)).toBe(true)

  const { id } = controls.teammates.createRoom(teammates[0]!.userId)
  controls.teammates.join(id, me.userId)
  const report = (body: object) => session.call(`POST /rooms/${id}/net/quality`, body)
  expect((await report({ peers: 'none' })).status).toBe(400)
  await report({ v: 1, peers: [['房主', 90, 0, 'relay']] })

  vi.advanceTimersByTime(5000)
  await expect
    .poll(() => (socket.of('push.room.netq').at(-1)?.quality as NetQualityRows | undefined)?.rows)
    .toMatchObject([
      { target: 'node', grade: 4 },
      { target: 'host', grade: 2, cause: 'path', limited_by: ['rtt'] },
    ])
})
