/*
 * Tests the room store against a mocked API, with the real active-room module under spies.
 * Entering a room starts the store's load; pushes, late answers and failures then arrive in an
 * order that the test decides. The store is created once and shared, so the setup before each test
 * signs in again and restores the default answers.
 */
import { ApiError } from '@vostrala/api/error'
import type { RoomDetail } from '@vostrala/api/records/rooms'
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { applyRoomPush, refreshActiveRoom, setActiveRoom } from '../../seat'
import { ME, PEER, row, signIn } from '../model/records.fixture'
import { useChat, useRoomSocial } from '.'
import { delayAnswer } from './server.fixture'

// With `spy`, the module keeps its real behaviour while its calls are recorded, so a single test
// can replace `refreshActiveRoom`.
vi.mock('../../seat/active-room', { spy: true })
vi.stubGlobal('vostrala', { chatCache: { set: async () => {} } })

const social = useRoomSocial()
const getRoom = vi.spyOn(api, 'getRoom')
const openChat = vi.spyOn(api, 'openRoomConversation')
const mute = vi.spyOn(api, 'muteRoomMember')
const setPolicy = vi.spyOn(api, 'setRoomVoicePolicy')
const before = { host_user_id: ME, members: [] }

async function enter(id = 7) {
  setActiveRoom({ id, title: '' })
  await flushPromises()
}

beforeEach(() => {
  vi.useRealTimers()
  signIn()
  vi.clearAllMocks()
  getRoom.mockImplementation(async (id) => ({ id, ...before }) as unknown as RoomDetail)
  // The conversation's id is ten times the room's, so room 8 gets conversation 80.
  openChat.mockImplementation(async (id) => row(id * 10, { kind: 'room', room_id: id }))
})

test('a push is newer than the first answer that was already on its way', async () => {
  let answer = (_room: object) => {}
  getRoom.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)) as never)
  await enter()
  applyRoomPush({ type: 'push.room.members', room_id: 7, members: [{}] })
  // Room 8 isn't loaded, so its two members must not show up in the detail of room 7.
  applyRoomPush({ type: 'push.room.members', room_id: 8, members: [{}, {}] })
  answer({ id: 7, ...before })
  await flushPromises()
  // The push carried no `player_count`, so the length of its member list is used: 1.
  expect(social.detail).toEqual({ id: 7, ...before, members: [{}], player_count: 1 })
})

test('the members of the active room are still known after a quiet half hour', async () => {
  await enter()
  vi.useFakeTimers()
  applyRoomPush({ type: 'push.room.members', room_id: 7, members: [{}] })
  await vi.advanceTimersByTimeAsync(31 * 60_000)
  // The mocked server answers with no members, so a length of 1 proves that the pushed list is
  // still there.
  expect(social.members).toHaveLength(1)
})

test('the store follows the active room; the late answer for the one before is dropped', async () => {
  // `arrive` advances the fake clock, so fake timers must be on before it is called.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const late = delayAnswer(openChat)
  await enter(7)
  expect(social.loading).toBe(true)
  await enter(8)
  await late.arrive()
  expect(social).toMatchObject({ loading: false, isHost: true, detail: { id: 8 }, conversation: { id: 80 } })
  // A single row means that conversation 70 of the room left behind wasn't added after all.
  expect(useChat().conversations).toHaveLength(1)
})

test.each([
  [404, [[7]]],
  [500, []],
])(
  'a refresh that fails with %i says so, and asks about the seat only when the room is gone',
  async (status, asked) => {
    // The replacement does nothing, so room 7 stays active and the error remains visible.
    vi.mocked(refreshActiveRoom).mockResolvedValue()
    openChat.mockRejectedValueOnce(new ApiError(status, { error: { message: '不行' } }))
    await enter()
    expect([social.error, social.loading, vi.mocked(refreshActiveRoom).mock.calls]).toEqual([
      '不行',
      false,
      asked,
    ])
  },
)

test('only the host manages voices, one action at a time', async () => {
  await enter()
  mute.mockRejectedValue(new Error(''))
  const member = { user_id: PEER, voice_muted: false }
  // The first call sets `busy` before it waits for anything, so the second returns without a
  // request.
  await Promise.all([social.toggleMember(member), social.toggleMember(member)])
  expect(social).toMatchObject({ error: '语音管理失败', busy: false })
  // The push makes PEER the host, so the third attempt sends nothing and `mute` keeps its one
  // call.
  applyRoomPush({ type: 'push.room.state', room_id: 7, host_user_id: PEER })
  await social.toggleMember(member)
  expect(mute.mock.calls).toEqual([[7, PEER, true]])
})

test("a policy switch sends both values, and shows the server's before the room is loaded again", async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await enter()
  setPolicy.mockResolvedValue({ mute_all: true, allow_unmute: false })
  const room = delayAnswer(getRoom)
  void social.togglePolicy('allow_unmute')
  await flushPromises()
  // The detail has neither policy field, so the defaults false and true apply, and switching
  // `allow_unmute` makes it false.
  expect(setPolicy.mock.calls).toEqual([[7, { mute_all: false, allow_unmute: false }]])
  // The server's `mute_all` is true although false was sent, so this value can only come from its
  // answer.
  expect(social.detail).toMatchObject({ voice_mute_all: true, voice_allow_unmute: false })
  await room.arrive()
  expect(social.busy).toBe(false)
})
