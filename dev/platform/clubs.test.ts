/*
 * Follows two gatherings of one club to their ends. The first disappears from the list when its
 * only participant leaves. The second is started through the controls, after which its host is
 * told the room over the socket and joins it.
 */
import type { ClubGathering } from '@vostrala/api/records/clubs'
import { afterEach, expect, test, vi } from 'vitest'
import { connect, enter } from './client'
import { startPlatform, type Platform } from './index'
import { FIRST_CLUB } from './world/clubs'

let platform: Platform
afterEach(() => platform.stop())

test('a gathering ends with its last participant, or in a room to which its host is led', async () => {
  platform = await startPlatform()
  const { clubs } = platform.controls
  const me = platform.accounts[0]!
  const login = await enter(platform, me)
  const { call } = login
  const path = `/clubs/${FIRST_CLUB}/gatherings`
  const ids = async () =>
    (await call<{ items: ClubGathering[] }>(`GET ${path}`)).body.items.map(({ id }) => id)

  const left = clubs.planGathering(FIRST_CLUB, me.userId)
  expect(await ids()).toContain(left)
  await call(`POST ${path}/${left}/leave`, {})
  expect(await ids()).not.toContain(left)

  const socket = connect(platform, login)
  // The socket authenticates in the background. Starting the gathering before the host counts as
  // connected could lose the push that is expected below.
  await vi.waitFor(() => expect(platform.controls.isConnected(me.userId)).toBe(true))
  const room_id = clubs.startGathering(clubs.planGathering(FIRST_CLUB, me.userId))
  await vi.waitFor(() => expect(socket.of('push.gathering.host')).toMatchObject([{ room_id }]))
  expect((await call(`POST /rooms/${room_id}/join`, {})).status).toBe(200)
  socket.close()
})
