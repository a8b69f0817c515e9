/*
 * Tests the gate's questions as the user meets them: the password dialog is mounted and its
 * buttons pressed, while the membership question is driven through the model of
 * `useMembershipJoin`. The prompts are opened directly, without `gateRoomEntry`, and the promise
 * that a prompt returns stands for the waiting navigation. Joining is a spy that grants the seat
 * unless a test queues a refusal or holds the reply. What is typed, refused or bought must reach
 * the next question, and the first waiter must still get its answer.
 */
import { beforeEach, expect, test, vi, type MockInstance } from 'vitest'
import { h } from 'vue'
import { api } from '../../core/api'
import { roomApi } from '../../core/api/families'
import { useAccount } from '../../core/data'
import { press, recorded, text } from '../../login/as-user.fixture'
import { expectMembership } from '../../membership/expected-membership'
import * as gate from '.'
import { useMembershipJoin } from './membership-join'
import RoomPasswordDialog from './RoomPasswordDialog.vue'
import {
  aRoom,
  becomeStaff,
  CLUB,
  holdNext,
  inDays,
  membership,
  pass,
  refusal,
  useTestPage,
} from './rooms.fixture'

const page = useTestPage()
const room = aRoom({ club_id: CLUB, has_password: true })
let join: MockInstance<typeof roomApi.playerRoomJoinRoom>
// `void` matters: Vitest would take a returned function for a cleanup and call it after the test,
// and a spy is a function.
beforeEach(() => void (join = vi.spyOn(roomApi, 'playerRoomJoinRoom').mockResolvedValue(room)))

const showPasswordDialog = () =>
  page.show(() => () => {
    const prompt = gate.passwordPrompt.value
    return prompt && h(RoomPasswordDialog, { key: prompt.room.id })
  })

/**
 * Setting `value` from a script fires no event, so `input` is dispatched by hand. It takes the
 * first input of the document, so no other may stand before the dialog's.
 */
async function type(password: string) {
  const input = document.querySelector('input')!
  input.value = password
  input.dispatchEvent(new Event('input'))
  await pass()
}

test('a wrong password stays in the dialog until the user types again, and is never recorded', async () => {
  const answer = gate.openPasswordPrompt(room)
  showPasswordDialog()
  expect(text()).not.toContain('跳过密码')
  join.mockRejectedValueOnce(refusal('forbidden', '房间密码不正确'))
  await type('11')
  await press('上车')
  expect(text()).toContain('房间密码不正确')
  // Looks for the tag instead of the typed digits, so a trace of the field fails the test whatever
  // it holds.
  expect(recorded()).not.toContain('<input')
  await type(' 88 ')
  expect(text()).not.toContain('房间密码不正确')
  await press('上车')
  expect(join).toHaveBeenLastCalledWith(7, { password: '88' })
  expect(await answer).toMatchObject({ id: 7 })
})

test('who gives up while the answer is awaited isn’t seated by it', async () => {
  const leave = vi.spyOn(roomApi, 'playerRoomLeaveRoom').mockResolvedValue({} as never)
  const late = holdNext(join)
  const answer = gate.openPasswordPrompt(room, '88')
  showPasswordDialog()
  await press('上车')
  await press('取消')
  expect(await answer).toBeNull()
  late.resolve(room)
  await pass()
  // `[[7]]` is one call of `leave` with room 7: the seat that came after the cancellation went
  // back to the server.
  expect([leave.mock.calls, useAccount().currentActiveRoom]).toEqual([[[7]], null])
})

// The table is built before a test runs, so it holds the refs themselves. Their values are read
// after the press.
test.each([
  ['club_staff_confirmation_required', gate.staffConfirmPrompt, { password: '88' }],
  ['club_membership_expired', gate.membershipPrompt, { password: '88', mode: 'club_expired' }],
])('after %s the typed password goes on to the next question', async (code, next, expected) => {
  void gate.openPasswordPrompt(room, '88')
  showPasswordDialog()
  join.mockRejectedValueOnce(refusal(code))
  await press('上车')
  expect(next.value).toMatchObject(expected)
})

test('a second question about the same room is answered by the dialog that stands', async () => {
  becomeStaff()
  void gate.openPasswordPrompt(room)
  showPasswordDialog()
  // The dialog is keyed by the room's id, so another prompt for room 7 doesn't remount it. The
  // press must act on the question that is open by then.
  void gate.openPasswordPrompt(room)
  await press('跳过密码')
  expect(gate.staffConfirmPrompt.value).not.toBeNull()
})

/**
 * The clubs are emptied first because `membershipPrecheck` reads them and must find something to
 * offer. The mocked refresh then brings the membership, as the server would after a payment.
 */
function offerMembership(password?: string) {
  useAccount().myClubs = []
  const refresh = vi.spyOn(api, 'refreshMe').mockImplementation(async () => {
    useAccount().myClubs = [membership()]
  })
  const answer = gate.openMembershipPrompt(room, gate.membershipPrecheck(room)!, { password })
  return { answer, refresh, model: page.run(useMembershipJoin) }
}

test('a bought membership joins the room as soon as the account shows it', async () => {
  const { answer, refresh, model } = offerMembership('88')
  refresh.mockRejectedValueOnce(new Error('offline'))
  await model.synchronise()
  expect([model.activated.value, model.syncing.value, join.mock.calls]).toEqual([true, false, []])
  // The failed refresh left the purchase marked as activated, so a retry can finish it. Two
  // retries at once must still send a single join.
  await Promise.all([model.synchronise(), model.synchronise()])
  expect(join.mock.calls).toEqual([[7, { password: '88' }]])
  expect(await answer).toMatchObject({ id: 7 })
})

test.each([
  ['no password', undefined, { password: '', error: '', notice: '会员已生效，请输入密码完成上车。' }],
  ['a wrong one', '11', { password: '11', error: '不对', notice: '会员已生效，请重新输入房间密码。' }],
])('with %s it hands its waiter to the password question', async (_case, password, expected) => {
  const { answer, model } = offerMembership(password)
  join.mockRejectedValueOnce(refusal('forbidden', '不对'))
  await model.synchronise()
  expect(gate.passwordPrompt.value).toMatchObject(expected)
  gate.resolvePasswordPrompt(room)
  // The promise came from the membership question, yet the password question resolves it. A waiter
  // lost in between would leave the navigation hanging.
  expect(await answer).toBe(room)
})

test('any other refusal is shown; a late one never touches another room’s question', async () => {
  const { model } = offerMembership('88')
  join.mockRejectedValueOnce(refusal('room_full', '房间已满员', 409))
  await model.synchronise()
  expect(model.failure.value).toBe('房间已满员')

  const reply = holdNext(join)
  const joining = model.joinAsMember()
  // Room 8's question replaces that of room 7 while the join of 7 is still unanswered. The reply
  // for 7 must not close it.
  void gate.openMembershipPrompt(aRoom({ id: 8 }), { mode: 'sandlot', clubId: null, clubName: '' })
  reply.resolve(room)
  await joining
  expect(gate.membershipPrompt.value?.room.id).toBe(8)
})

test('a membership that comes another way leads on, unless the server refuses it too', async () => {
  useAccount().myClubs = [membership()]
  // The server has refused the user although the account shows a membership.
  const answer = gate.openMembershipPrompt(
    room,
    { mode: 'club_expired', clubId: CLUB, clubName: '萤火' },
    { password: '88' },
  )
  const model = page.run(useMembershipJoin)
  const arrive = (part: Parameters<typeof membership>[0]) => {
    useAccount().myClubs = [membership(part)]
    return pass()
  }
  await arrive({})
  await arrive({ club_id: 9, access_until: inDays(5) })
  expect(join).not.toHaveBeenCalled()

  join.mockRejectedValueOnce(refusal('club_membership_expired'))
  // Neither the unchanged membership nor one of club 9 led to a join. A new end date does, and a
  // repeated refusal leaves the question open without an error, so the next extension to 32 days
  // can try again.
  await arrive({ access_until: inDays(2) })
  expect([join.mock.calls.length, model.failure.value, model.joining.value]).toEqual([1, '', false])
  await arrive({ access_until: inDays(32) })
  expect(await answer).toMatchObject({ id: 7 })
})

test('a membership that was just bought elsewhere is waited for, not sold again', async () => {
  const { answer, model } = offerMembership('88')
  expect(model.activated.value).toBe(false)
  // Notes the purchase without `synchronise`. The model counts as activated at once, and joins by
  // itself when the account shows the membership.
  expectMembership({ clubId: CLUB, userId: useAccount().currentUser!.id })
  expect(model.activated.value).toBe(true)
  useAccount().myClubs = [membership()]
  await pass()
  expect(await answer).toMatchObject({ id: 7 })
})
