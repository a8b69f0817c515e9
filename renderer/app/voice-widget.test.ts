/*
 * Drives `syncVoiceWidget` through changing inputs and checks what reaches the stubbed `vostrala`
 * global. Voice, teams and members are mocked as reactive objects, so writing to them triggers the
 * real watcher. The steps build on each other: each expectation relies on the state set before it.
 */
import type { CurrentUser } from '@vostrala/api/records/session'
import { afterEach, expect, test, vi } from 'vitest'
import { createApp, nextTick } from 'vue'
import { useRoomSocial } from '../chat'
import { installDataLayer, useAccount } from '../core/data'
import { useRoomTeams, useVoice } from '../voice'
import { syncVoiceWidget } from './voice-widget'

// `vi.mock` is hoisted above the imports, so the factory has to import `reactive` itself.
vi.mock('../voice', async () => {
  const { reactive } = await import('vue')
  const [voice, teams] = [
    reactive({ roomId: null, status: 'idle', speakers: [] }),
    reactive({ snapshot: null }),
  ]
  return { useVoice: () => voice, useRoomTeams: () => teams }
})
vi.mock('../chat', async () => {
  const social = (await import('vue')).reactive({ members: [] })
  return { useRoomSocial: () => social }
})

installDataLayer(createApp({ render: () => null }))
afterEach(() => useAccount().clear())

test('the widget shows the own team, and who speaks while the voice is in this room', async () => {
  const update = vi.fn()
  let ask = () => {}
  const onRequest = (listener: () => void) => {
    ask = listener
    return () => (ask = () => {})
  }
  vi.stubGlobal('vostrala', { voiceWidget: { update, onRequest } })
  // Waits for the watcher to run, then shortens the last call: '3!' is user 3 while speaking.
  const shown = async () => {
    await nextTick()
    const [people, connected, joined] = update.mock.lastCall!
    return [
      people.map((one: { userId: number; speaking: boolean }) => `${one.userId}${one.speaking ? '!' : ''}`),
      connected,
      joined,
    ]
  }

  const stop = syncVoiceWidget()
  expect(await shown()).toEqual([[], false, false])
  useAccount().currentUser = { id: 1 } as CurrentUser
  useAccount().currentActiveRoom = { id: 7, title: '' }
  Object.assign(useRoomSocial(), { members: [1, 2, 3].map((user_id) => ({ user_id })) })
  const team = (user_id: number, team_id: number) => ({ user_id, team_id, revision: 1 })
  useRoomTeams().snapshot = { revision: 1, teams: [], memberships: [team(1, 5), team(2, 6), team(3, 5)] }
  // The voice is in room 6 but the user is in room 7, so user 3 gets no mark and the widget counts
  // as not connected. User 2 is left out for being in team 6.
  Object.assign(useVoice(), { roomId: 6, status: 'connected', speakers: [{ userId: 3 }] })
  expect(await shown()).toEqual([['1', '3'], false, true])
  useVoice().roomId = 7
  expect(await shown()).toEqual([['1', '3!'], true, true])

  const sent = update.mock.calls.length
  // A new array with the same content gives the same JSON, so nothing is sent. A request is
  // answered even then.
  Object.assign(useVoice(), { speakers: [{ userId: 3 }] })
  await nextTick()
  expect(update).toHaveBeenCalledTimes(sent)
  ask()
  expect(update).toHaveBeenCalledTimes(sent + 1)
  stop()
})
