import { expect, onTestFinished, test, vi } from 'vitest'
import { startPlatform, teammates } from '../..'
import { connect, enter } from '../../client'
import type { Room } from '../../world/rooms'

const FRIEND = teammates[1]!.userId

/** A lively platform on which a client's user has just opened a room. */
async function host(part: Partial<Room>) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const platform = await startPlatform({ lively: true })
  onTestFinished(async () => {
    await platform.stop()
    vi.useRealTimers()
  })
  const { controls, accounts } = platform
  const me = accounts[0]!.userId
  connect(platform, await enter(platform, accounts[0]!))
  await expect.poll(() => controls.isConnected(me)).toBe(true)
  const team = controls.teammates
  const { id } = team.createRoom(me, part)
  return {
    id,
    team,
    invite: () => team.call(me, `POST /rooms/${id}/invites`, { user_ids: [FRIEND] }),
    guestsAfter(ms: number) {
      vi.advanceTimersByTime(ms)
      return teammates.map(({ userId }) => userId).filter((userId) => team.roomOf(userId) === id)
    },
  }
}

test.each([
  ['that is open', {}, 3],
  ['for two', { max_players: 2 }, 1],
  ['with a password', { password: '1234' }, 0],
  ['that asks for more points than anybody has', { min_points: 99_999 }, 0],
])('strangers walk into a room %s', async (_case, part, count) => {
  const { guestsAfter } = await host(part)
  expect(guestsAfter(90_000)).toHaveLength(count)
})

test('an invited friend comes, but not after a ban', async () => {
  const { id, team, invite, guestsAfter } = await host({ password: '1234' })
  invite()
  expect(guestsAfter(7_000)).toEqual([FRIEND])
  team.kick(id, FRIEND, true)
  invite()
  expect(guestsAfter(7_000)).toEqual([])
})
