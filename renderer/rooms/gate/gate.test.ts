/*
 * Runs `gateRoomEntry` against two spies, one for loading a room and one for joining it, and
 * checks whether the page may open, which question stands and who ends up with the seat. Many
 * tests hold a reply with `holdNext`, let the user do something else, and then release it, because
 * the gate's hard cases lie between a request and its answer. `pass` lets pending work and timers
 * go on. Prompts, the running entry, joins and remembered passwords are state of the modules, so
 * the order of the steps within a test matters.
 */
import type { RoomDetail, SettleResult } from '@vostrala/api/records/rooms'
import { beforeEach, describe, expect, test, vi, type MockInstance } from 'vitest'
import { ref } from 'vue'
import { roomApi } from '../../core/api/families'
import { useAccount } from '../../core/data'
import { ConnectionError } from '../../core/request'
import { cachedRef } from '../../core/resources'
import { usePaymentRunning } from '../../membership/payment-running'
import { cancelJoinAttempt, cancelledJoinRoomId, setActiveRoom, whileExiting } from '../../seat'
import * as gate from '.'
import { passwordToStaffConfirm } from './prompts'
import {
  aRoom,
  becomeStaff,
  CLUB,
  holdNext,
  inDays,
  membership,
  pass,
  refusal,
  signIn,
  useTestPage,
} from './rooms.fixture'

const page = useTestPage()
let load: MockInstance<typeof roomApi.playerRoomGetRoom>
let join: MockInstance<typeof roomApi.playerRoomJoinRoom>

beforeEach(() => {
  // Nothing in `gateRoomEntry` clears this ref, so a refusal from one test would still be there in
  // the next.
  gate.roomGateError.value = ''
  load = vi.spyOn(roomApi, 'playerRoomGetRoom')
  // The reply echoes the id, so it suits any room. Its empty notice marks the user as seated,
  // since only members get a notice.
  join = vi.spyOn(roomApi, 'playerRoomJoinRoom').mockImplementation(async (id) => aRoom({ id, notice: '' }))
})

async function enter(part: Partial<RoomDetail>, password = '') {
  const room = aRoom(part)
  load.mockResolvedValueOnce(room)
  // `passed` stays undefined while the entry waits, for example for a question. The promise itself
  // can't be returned, because an async function would wait for it and the test could never
  // answer.
  const run: { passed?: boolean } = {}
  void gate.gateRoomEntry(room.id, password).then((passed) => (run.passed = passed))
  await pass()
  return run
}

test('nothing is asked of the server for a bad id, or for a user who holds a room', async () => {
  // 0 and -1 fail the check for a positive id, 1.5 and NaN the one for an integer. All return true
  // before anything is loaded, so the page opens.
  for (const id of [0, -1, 1.5, NaN]) expect(await gate.gateRoomEntry(id)).toBe(true)
  setActiveRoom({ id: 9, title: '九号' })
  expect(await gate.gateRoomEntry(7)).toBe(true)
  expect(load).not.toHaveBeenCalled()
})

// The empty notice is the edge case: `decide` compares with null, so '' still counts as a seat. A
// check for truth would ask a seated user for the password.
test.each([
  ['an open room', {}],
  ['a seat held, with an empty notice', { has_password: true, notice: '' }],
  ['a closed room', { has_password: true, status: 'closed' }],
])('%s is left to its page', async (_case, room) => {
  expect(await enter(room)).toEqual({ passed: true })
  expect(join).not.toHaveBeenCalled()
})

test('so is a room that fails to load, or takes too long', async () => {
  load.mockRejectedValueOnce(refusal('internal', '坏了', 500))
  expect(await gate.gateRoomEntry(7)).toBe(true)
  holdNext(load)
  const waiting = gate.gateRoomEntry(8)
  expect(gate.gatedRoomId.value).toBe(8)
  // Exactly `ROOM_ANSWER_MS`: the load for room 8 is never answered, so the time limit ends the
  // wait. Then the entry is over and `gatedRoomId` falls back to 0.
  await pass(5000)
  expect([await waiting, gate.gatedRoomId.value]).toEqual([true, 0])
})

/** Lets the user enter room 7 while the server is slow. */
async function enterSlowly() {
  const slow = holdNext(load)
  const entered = vi.fn()
  void gate.gateRoomEntry(7).then(entered)
  await pass()
  return { slow, entered }
}

test('a late answer neither asks nor leads away before the user has ended what they began meanwhile', async () => {
  const { slow, entered } = await enterSlowly()
  // The dialog appears after the entry has noted what was on the page, so it counts as begun
  // meanwhile. The question must wait for as long as it stands.
  const begun = document.body.appendChild(document.createElement('dialog'))
  slow.resolve(aRoom({ has_password: true }))
  await pass(10_000)
  expect(gate.passwordPrompt.value).toBeNull()

  begun.remove()
  await pass(500)
  expect(gate.passwordPrompt.value).not.toBeNull()
  // The answer is there, but a second dialog holds back the navigation: `gateRoomEntry` waits once
  // more after `decide`.
  const next = document.body.appendChild(document.createElement('dialog'))
  gate.resolvePasswordPrompt(aRoom({ notice: '' }))
  await pass(10_000)
  expect(entered).not.toHaveBeenCalled()
  next.remove()
  await pass(500)
  expect(entered).toHaveBeenCalledWith(true)
})

test('a late room waits for words on the page, but not for a search, in which a cursor may stand for ever', async () => {
  const { slow, entered } = await enterSlowly()
  const main = document.body.appendChild(document.createElement('main'))
  const field = main.appendChild(document.createElement('input'))
  Object.assign(field, { type: 'text', value: '开黑' }).focus()
  slow.resolve(aRoom())
  await pass(10_000)
  expect(entered).not.toHaveBeenCalled()
  // Only the type changes; the words and the focus stay. That alone must release the entry.
  field.type = 'search'
  await pass(500)
  expect(entered).toHaveBeenCalledWith(true)
  main.remove()
})

// The last three columns are the words in the box when the room answers, whether a question is
// open while they stand, and whether the page has opened. The box held 马上 at the click, so 马上来 is
// new writing and 马上 is not. Only questions wait for the chat, as only they call `isClear(true)`.
test.each([
  [
    'the question for a password waits for a sentence in the chat',
    { has_password: true },
    '马上来',
    false,
    false,
  ],
  ['and so does that for the staff’s word', { event_id: 3 }, '马上来', false, false],
  ['but not for words that were left there before', { has_password: true }, '马上', true, false],
  ['a page leaves a sentence alone, and opens', {}, '马上来', false, true],
])('%s', async (_case, room, words, asks, opens) => {
  // Only the event's room gets as far as this refusal. The rooms with a password ask before they
  // join.
  join.mockRejectedValue(refusal('club_staff_confirmation_required'))
  const isAsked = () => Boolean(gate.passwordPrompt.value ?? gate.staffConfirmPrompt.value)
  const box = document.body.appendChild(document.createElement('textarea'))
  box.value = '马上'
  box.focus()
  const { slow, entered } = await enterSlowly()
  box.value = words
  slow.resolve(aRoom(room))
  await pass(10_000)
  expect([isAsked(), entered.mock.calls]).toEqual([asks, opens ? [[true]] : []])
  box.remove()
  await pass(500)
  // Once the box is gone, each held question appears, and one already open remains. Only the room
  // that needed no question has none.
  expect(isAsked()).toBe(!opens)
})

const club = { club_id: CLUB }
// Each club entry overrides parts of a usable membership, and an undefined mode means that nothing
// is offered. A full or locked lobby room offers none, as buying wouldn't let the user in, and
// neither does a club that has banned them.
test.each([
  ['lobby, a member', {}, [{}], undefined],
  ['lobby, banned or expired only', {}, [{ banned_at: inDays(-1) }, { access_until: inDays(-1) }], 'sandlot'],
  ['lobby, full', { player_count: 4 }, [], undefined],
  ['lobby, locked', { locked: true }, [], undefined],
  ['an event', { event_id: 3 }, [], undefined],
  ['club, a member', club, [{}], undefined],
  ['club, member of another', club, [{ club_id: 6 }], 'club_nonmember'],
  ['club, never paid', club, [{ access_until: null }], 'club_expired'],
  ['club, banned', club, [{ access_until: null, banned_at: inDays(-1) }], undefined],
])('the membership offered beforehand: %s', (_case, room, clubs, mode) => {
  useAccount().myClubs = clubs.map(membership)
  expect(gate.membershipPrecheck(aRoom(room))?.mode).toBe(mode)
})

// Here the server's code decides. `membership_required` leads to the lobby's offer even in a
// club's room, while a club code without a club id, or an unrelated code, offers nothing.
test.each([
  ['membership_required', club, { mode: 'sandlot', clubId: null, clubName: '' }],
  ['club_membership_expired', club, { mode: 'club_expired', clubId: CLUB, clubName: '该俱乐部' }],
  [
    'club_membership_required',
    { ...club, club_name: '萤火' },
    { mode: 'club_nonmember', clubId: CLUB, clubName: '萤火' },
  ],
  ['club_membership_required', {}, null],
  ['room_full', club, null],
])('the membership offered after %s', (code, room, offered) => {
  expect(gate.membershipGateFromError(aRoom(room), refusal(code))).toEqual(offered)
})

test('a right password in the link seats the user, and the page finds that', async () => {
  expect(await enter({ has_password: true }, '88')).toEqual({ passed: true })
  expect(useAccount().currentActiveRoom).toEqual({ id: 7, title: '七号' })
  // The reply to the join has replaced the loaded detail, whose notice was null. The page
  // therefore finds a seat and doesn't join again.
  expect(cachedRef('room-detail', [7]).value?.notice).toBe('')
  // An empty password is ignored, so it can't overwrite the accepted 88.
  gate.rememberRoomPassword(7, '')
  expect(gate.rememberedRoomPassword(7)).toBe('88')
})

test('a wrong one is offered for correction; giving up stops the navigation', async () => {
  join.mockRejectedValueOnce(refusal('forbidden', '房间密码不正确'))
  const run = await enter({ has_password: true }, '11')
  expect(gate.passwordPrompt.value).toMatchObject({ password: '11', error: '房间密码不正确' })
  gate.resolvePasswordPrompt(null)
  await pass()
  expect(run.passed).toBe(false)
})

test('an event’s room is joined at once: staff confirms, others read why not', async () => {
  // This code calls for no confirmation and no membership, and the room has no password.
  // `joinOrAsk` therefore has no question left and puts the message into `roomGateError`.
  join.mockRejectedValueOnce(refusal('event_registration_required', '只有参赛者可以加入'))
  expect(await enter({ event_id: 3 })).toEqual({ passed: false })
  expect(gate.roomGateError.value).toBe('只有参赛者可以加入')

  join.mockRejectedValueOnce(refusal('club_staff_confirmation_required', '将使用管理权限。'))
  const run = await enter({ event_id: 3 })
  expect(gate.staffConfirmPrompt.value?.message).toBe('将使用管理权限。')
  await gate.confirmStaffJoin()
  await pass()
  expect(join).toHaveBeenLastCalledWith(7, { club_staff_confirmed: true })
  expect(run.passed).toBe(true)
})

test('staff who skip the password can turn back to it, and keep their place in the navigation', async () => {
  becomeStaff()
  const run = await enter({ ...club, has_password: true, player_count: 4 })
  passwordToStaffConfirm(gate.passwordPrompt.value!, '12')
  expect(gate.staffConfirmPrompt.value?.message).toBe('房间已满，将使用俱乐部管理权限跳过密码并加入。')
  gate.backToPasswordPrompt()
  await pass()
  // The typed 12 survives the way there and back, and `passed` is still undefined: the same entry
  // waits through both questions.
  expect([gate.passwordPrompt.value?.password, run.passed]).toEqual(['12', undefined])

  passwordToStaffConfirm(gate.passwordPrompt.value!, '12')
  await gate.confirmStaffJoin()
  await pass()
  // One call in all, and it carries the confirmation without the typed 12.
  expect(join.mock.calls).toEqual([[7, { club_staff_confirmed: true }]])
  expect(run.passed).toBe(true)
})

test('the room clicked last wins: over an open question, and over a slower answer', async () => {
  const asked = await enter({ has_password: true })
  // Entering room 8 drops the question of room 7, whose entry then ends with false.
  await enter({ id: 8 })
  expect([asked.passed, gate.passwordPrompt.value]).toEqual([false, null])

  const slow = holdNext(load)
  const first = gate.gateRoomEntry(7)
  await enter({ id: 8, has_password: true })
  slow.resolve(aRoom({ has_password: true }))
  // Room 7 was clicked first but loads last. Its run is no longer `newestRun`, so it ends before
  // it can replace the question of room 8.
  expect(await first).toBe(false)
  expect(gate.passwordPrompt.value?.room.id).toBe(8)
})

function openOwnRoom() {
  setActiveRoom({ id: 9, title: '九号' })
  // The user already holds room 9, so this call returns early, but first it abandons the pending
  // entry into room 7.
  void gate.gateRoomEntry(9)
}
test.each([
  [{ has_password: true }, 'gone elsewhere', gate.abandonRoomEntry],
  [{ event_id: 3 }, 'gone elsewhere', gate.abandonRoomEntry],
  [{ has_password: true }, 'opened a room of their own', openOwnRoom],
])(
  'a room with %o that answers after the user has %s neither asks nor seats them',
  async (room, _case, turnAway) => {
    const slow = holdNext(load)
    void gate.gateRoomEntry(7)
    turnAway()
    // Without the cancellation, a room with a password would now ask, and an event's room would
    // join at once. Hence both the prompt and the calls are checked.
    slow.resolve(aRoom(room))
    await pass()
    expect([gate.passwordPrompt.value, join.mock.calls]).toEqual([null, []])
  },
)

test('a room waits for the end of a payment, and asks for no membership that it has brought', async () => {
  useAccount().myClubs = []
  const paying = ref(true)
  page.run(() => usePaymentRunning(() => paying.value))
  const run = await enter({})
  // The room isn't even loaded during the payment. The membership is thus checked afterwards,
  // against the account that already has it.
  expect([run.passed, gate.membershipPrompt.value, load.mock.calls]).toEqual([undefined, null, []])
  useAccount().myClubs = [membership()]
  paying.value = false
  await pass()
  expect([run.passed, gate.membershipPrompt.value]).toEqual([true, null])
})

test('another account gets neither the seat, nor a password, nor a question, nor a refusal', async () => {
  gate.rememberRoomPassword(20, '77')
  gate.roomGateError.value = '房间已解散'
  const reply = holdNext(join)
  const run = await enter({ id: 21, has_password: true }, '88')
  // The join of room 21 is still running here. `joinAs` notices the switch when the reply comes,
  // and throws before it stores the password or the seat.
  signIn({ id: 2 })
  reply.resolve(aRoom({ id: 21 }))
  await pass()
  expect([run.passed, useAccount().currentActiveRoom, gate.passwordPrompt.value]).toEqual([false, null, null])
  expect([20, 21].map(gate.rememberedRoomPassword)).toEqual(['', ''])
  expect(gate.roomGateError.value).toBe('')

  const asked = await enter({ has_password: true })
  signIn()
  await pass()
  expect(asked.passed).toBe(false)
})

test('a join whose answer got lost is no failure: the room shows the seat', async () => {
  join.mockRejectedValueOnce(new ConnectionError('reset'))
  const run = await enter({ event_id: 3 })
  // From now on the room shows a notice, the sign that the lost join did take effect at the
  // server.
  load.mockResolvedValue(aRoom({ notice: '' }))
  await pass(3000)
  expect([run.passed, useAccount().currentActiveRoom?.id]).toEqual([true, 7])
})

describe('a seat that comes after the user', () => {
  // The columns after the name are what the user does meanwhile, the expected calls of `leave`,
  // and the active room. The first entry ends with false each time, since it is no longer wanted.
  // In the last case `wantSeat` alone keeps the seat, and no join of this test sets the active
  // room.
  test.each<[string, () => unknown, number[][], number | undefined]>([
    ['has gone elsewhere is given back', () => gate.abandonRoomEntry(), [[7]], undefined],
    ['has asked for the same room again is kept', () => enter({ event_id: 3 }), [], 7],
    ['has gone into the room that shows it already is kept', () => enter({ notice: '' }), [], undefined],
  ])('%s', async (_case, meanwhile, left, room) => {
    const leave = vi.spyOn(roomApi, 'playerRoomLeaveRoom').mockResolvedValue({} as SettleResult)
    const reply = holdNext(join)
    const run = await enter({ event_id: 3 })
    await meanwhile()
    reply.resolve(aRoom())
    await pass()
    expect([run.passed, leave.mock.calls, useAccount().currentActiveRoom?.id]).toEqual([false, left, room])
  })
})

test('a seat that comes between two presses for the same room is kept', async () => {
  const leave = vi.spyOn(roomApi, 'playerRoomLeaveRoom')
  const reply = holdNext(join)
  await enter({ event_id: 3 })
  const slow = holdNext(load)
  const second = gate.gateRoomEntry(7)
  // The second press is still loading, so `gatedRoomId` is 7 and the first join counts as wanted,
  // although its run isn't the newest.
  reply.resolve(aRoom())
  await pass()
  expect([leave.mock.calls, useAccount().currentActiveRoom?.id]).toEqual([[], 7])
  slow.resolve(aRoom({ notice: '' }))
  expect(await second).toBe(true)
})

test('a seat that comes for a press with the password answers the next press, which is asked for it', async () => {
  const reply = holdNext(join)
  await enter({ has_password: true }, '88')
  const second = await enter({ has_password: true })
  expect(gate.passwordPrompt.value).not.toBeNull()
  reply.resolve(aRoom())
  await pass()
  // The first press gets the seat and closes the question that the second one opened. That answers
  // the second entry too, so its page may open.
  expect([gate.passwordPrompt.value, second.passed]).toEqual([null, true])
})

test('a room is joined only once the user is out of the last one', async () => {
  let end = () => {}
  // Stands for an exit that lasts until `end` is called. `otherSeatsReturned` waits for it before
  // the join is sent.
  void whileExiting(() => new Promise<void>((resolve) => (end = resolve)))
  await enter({ event_id: 3 })
  expect(join).not.toHaveBeenCalled()
  end()
  await pass()
  expect(join).toHaveBeenCalledOnce()
})

test('the next room is joined once the seat of the one given up is back at the server', async () => {
  const leave = holdNext(vi.spyOn(roomApi, 'playerRoomLeaveRoom'))
  const reply = holdNext(join)
  await enter({ event_id: 3 })
  const next = await enter({ id: 8, event_id: 3 })
  reply.resolve(aRoom())
  await pass()
  // The seat in room 7 came too late and is being given back, but `leave` is still unanswered. The
  // join of room 8 waits for that, since the server allows one seat at a time.
  expect(join.mock.calls.map(([id]) => id)).toEqual([7])
  leave.resolve({} as SettleResult)
  await pass()
  expect([join.mock.lastCall![0], next.passed, useAccount().currentActiveRoom?.id]).toEqual([8, true, 8])
})

test('the room that was just left can be entered again', async () => {
  await cancelJoinAttempt(7)
  expect(cancelledJoinRoomId.value).toBe(7)
  // Entering clears the mark of the cancelled join. If it stayed at 7, the room's page wouldn't
  // connect.
  await enter({})
  expect(cancelledJoinRoomId.value).toBeNull()
})
