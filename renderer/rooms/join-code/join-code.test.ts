/*
 * Tests the way from a join code to its room: the join route, the watch on the clipboard, the
 * texts of the preview and the question about a code. The route tests hold each navigation to a
 * room at a simulated gate, and answer it by its place in the order of navigations. The clipboard
 * tests replace the bridge with a stub and move the fake clock past the pauses of the watch. Both
 * judge mainly by where the router ends, what is shown and how often a call was made.
 */
import { expect, test, vi } from 'vitest'
import { h } from 'vue'
import { RouterView } from 'vue-router'
import type { JoinCode } from '../../../bridge'
import { api } from '../../core/api'
import { roomApi } from '../../core/api/families'
import { useAccount } from '../../core/data'
import { control, text } from '../../login/as-user.fixture'
import { aRoom, becomeStaff, CLUB, holdNext, pass, refusal, useTestPage } from '../gate/rooms.fixture'
import { joinCodePrompt, resolveJoinCodePrompt, watchClipboardJoinCode } from '.'
import JoinCodeDialog from './JoinCodeDialog.vue'
import JoinView from './JoinView.vue'
import { previewFacts, previewStatus } from './preview-texts'
import RoomCodeQuestion from './RoomCodeQuestion.vue'

const page = useTestPage()
/**
 * Reads the router at each call, because `beforeEach` puts a new one into `page`.
 */
const where = () => page.router.currentRoute.value.fullPath

/** Opens the join route among the other routes. Returns a function with which the test answers the join gate. */
async function openJoinRoute(path: string, { cameFrom = '' } = {}) {
  const { router } = page
  const Blank = { render: () => null }
  router.addRoute({ name: 'join', path: '/join/:code', component: JoinView })
  router.addRoute({ name: 'room', path: '/room/:id', component: Blank })
  router.addRoute({ name: 'lobby', path: '/lobby', component: Blank })
  const gates: ((pass: boolean) => void)[] = []
  // Other routes pass at once. A navigation to a room waits until the test calls its entry in
  // `gates`, where `false` cancels it.
  router.beforeEach((to) => to.name !== 'room' || new Promise<boolean>((answer) => gates.push(answer)))
  if (cameFrom) await router.push(cameFrom)
  await router.push(path)
  // In the browser, the history's state names the page before. The history in memory doesn't, so the test sets it.
  vi.spyOn(router.options.history, 'state', 'get').mockReturnValue({ back: cameFrom || null })
  page.show(() => () => h(RouterView))
  await pass()
  return async (place: number, passes: boolean) => {
    gates[place]!(passes)
    await pass()
  }
}
const resolving = () => vi.spyOn(api, 'resolveRoomCode').mockResolvedValue(7)

// The code in the path is " abcd " with spaces. It is trimmed and put in capitals before the
// request, and the search text stays while the gate is undecided.
test('a code leads to its room and takes the password along', async () => {
  const resolve = resolving()
  const answerGate = await openJoinRoute('/join/%20abcd%20?pwd=88')
  expect([text(), resolve.mock.calls]).toEqual(['正在查找房间 ABCD…', [['ABCD']]])
  await answerGate(0, true)
  expect(where()).toBe('/room/7?pwd=88')
})

// "abc" fails by its format, so no request is made and its `failure` is never used. An unknown
// code gets a text that names it, while for the internal error the server's own message is shown.
test.each([
  ['abc', undefined, '房间号格式不对，请让好友重新分享一次'],
  ['abcd', refusal('room_not_found', '', 404), '没有找到房间 ABCD，请确认房间号，或让好友重新分享一次'],
  ['abcd', refusal('internal', '服务暂时不可用', 500), '服务暂时不可用'],
])('%s fails with %s', async (code, failure, shown) => {
  const resolve = resolving().mockRejectedValue(failure)
  await openJoinRoute(`/join/${code}`)
  expect(text()).toContain(shown)
  expect(resolve).toHaveBeenCalledTimes(failure ? 1 : 0)
})

test.each([
  ['/clubs', '/clubs'],
  ['', '/lobby'],
])('who gives up at the gate, coming from "%s", is at %s', async (cameFrom, ends) => {
  resolving()
  const answerGate = await openJoinRoute('/join/ABCD', { cameFrom })
  await answerGate(0, false)
  expect(where()).toBe(ends)
})

// Gate 0 belongs to room 7, gate 1 to room 8. If the refusal at gate 0 still led back to `/clubs`,
// it would cancel the navigation to room 8 that is waiting at gate 1.
test('a newer navigation that ends the gate’s question is not turned back', async () => {
  resolving()
  const answerGate = await openJoinRoute('/join/ABCD', { cameFrom: '/clubs' })
  void page.router.push('/room/8')
  await pass()
  await answerGate(0, false)
  await answerGate(1, true)
  expect(where()).toBe('/room/8')
})

// The second push cancels the navigation waiting at gate 0, although the route stays the same. The
// view has to set out for the room again, which is why there is a gate 1 to answer.
test('the same link twice still ends in the room', async () => {
  resolving()
  const answerGate = await openJoinRoute('/join/ABCD')
  await page.router.push('/join/ABCD')
  await answerGate(0, true)
  await answerGate(1, true)
  expect(where()).toBe('/room/7')
})

// The request for AAAA is held while BBBB gets room 7 and waits at gate 0. The late answer, room
// 9, must not start a navigation that replaces this one.
test('the answer for a code that is no longer the route’s is dropped', async () => {
  const late = holdNext(resolving())
  const answerGate = await openJoinRoute('/join/AAAA')
  await page.router.push('/join/BBBB')
  await pass()
  late.resolve(9)
  await pass()
  await answerGate(0, true)
  expect(where()).toBe('/room/7')
})

test.each<[JoinCode, boolean, string]>([
  [{ kind: 'room', roomCode: 'ABCD', password: '88' }, true, '/join/ABCD?pwd=88'],
  [{ kind: 'room', roomCode: 'ABCD', password: '' }, true, '/join/ABCD'],
  [{ kind: 'room', roomCode: 'ABCD', password: '' }, false, '/'],
  [{ kind: 'gathering', clubId: 1, gatheringId: 2 }, true, '/'],
])('the copied code %o, answered with %s, leads to %s', async (code, yes, ends) => {
  page.router.addRoute({ name: 'join', path: '/join/:code', component: JoinView })
  // The first check, at the start of the watch, fails. The next focus must still lead to a check,
  // so the failure may not leave the watch blocked.
  const takeJoinCode = vi.fn().mockRejectedValueOnce(new Error('busy')).mockResolvedValue(code)
  vi.stubGlobal('vostrala', { app: { takeJoinCode } })
  const stop = watchClipboardJoinCode(page.router)
  async function focus() {
    await pass(500)
    window.dispatchEvent(new Event('focus'))
    await pass(500)
  }
  await focus()
  // The question is open since the focus before, so this one is ignored and the count stays at
  // two.
  await focus()
  expect(takeJoinCode).toHaveBeenCalledTimes(2)
  resolveJoinCodePrompt(yes)
  // Once the question is answered, a focus asks again. That is why a prompt is open below even
  // after a "no", and `stop` has something to close.
  await focus()
  expect([where(), joinCodePrompt.value?.kind]).toEqual([ends, code.kind])
  stop()
  await focus()
  expect(joinCodePrompt.value).toBeNull()
})

// The number is how often the code is taken within ten seconds of the return. One key press is
// enough to hold it back for that long.
test.each<[string, (main: HTMLElement) => unknown, number]>([
  ['taken from who has just come back', () => {}, 1],
  ['left to who goes on writing', (main) => main.dispatchEvent(new KeyboardEvent('keydown')), 0],
  ['left alone while the chat covers the page', (main) => main.toggleAttribute('inert'), 0],
])('with the cursor behind unsent words, a copied code is %s', async (_case, meanwhile, taken) => {
  const takeJoinCode = vi.fn().mockResolvedValue(null)
  vi.stubGlobal('vostrala', { app: { takeJoinCode } })
  const stop = watchClipboardJoinCode(page.router)
  await pass()
  takeJoinCode.mockClear()

  const main = document.body.appendChild(document.createElement('main'))
  main.innerHTML = '<textarea>开黑</textarea>'
  main.querySelector('textarea')!.focus()
  window.dispatchEvent(new Event('focus'))
  meanwhile(main)
  await pass(10_000)
  expect(takeJoinCode).toHaveBeenCalledTimes(taken)
  // This removes both the cursor and the cover, so the two held checks go on. In the first case
  // the count must stay at one.
  main.remove()
  await pass(4000)
  expect(takeJoinCode).toHaveBeenCalledOnce()
  stop()
})

// The box is empty, unlike the one with unsent words above, so a key press doesn't hold the code
// back for long. The box is removed after the expectation, which shows that the question didn't
// need its removal.
test('after a message, one pause is waited for: the question comes as soon as its code is taken', async () => {
  const code: JoinCode = { kind: 'room', roomCode: 'ABCD', password: '' }
  vi.stubGlobal('vostrala', {
    app: { takeJoinCode: vi.fn().mockResolvedValueOnce(null).mockResolvedValue(code) },
  })
  page.show(() => () => h(JoinCodeDialog))
  const stop = watchClipboardJoinCode(page.router)
  await pass()
  const box = document.body.appendChild(document.createElement('textarea'))
  box.focus()
  window.dispatchEvent(new Event('focus'))
  box.dispatchEvent(new KeyboardEvent('keydown'))
  await pass(4000)
  await vi.dynamicImportSettled()
  await pass(500)
  expect(text()).toContain('是否加入房间')
  box.remove()
  stop()
})

// The rows fix the order of the reasons: closed, then host not yet there, then locked, then full.
// A room with 4 of 4 players isn't called full to staff of its club. The other rooms have no club,
// so being staff changes nothing there.
test.each([
  [{ status: 'closed', locked: true }, '房间已解散'],
  [{ host_entered_at: undefined, locked: true }, '房间准备中'],
  [{ locked: true, player_count: 4 }, '房主已锁门'],
  [{ player_count: 4 }, '房间已满员'],
  [{ player_count: 4, club_id: CLUB }, ''],
])('the preview of %o says "%s"', (part, status) => {
  becomeStaff()
  expect(previewStatus(aRoom(part))).toBe(status)
})

test('staff is told of a password, others that they need it', () => {
  becomeStaff()
  expect(previewFacts('AB12', aRoom({ has_password: true }))).toBe('房间号 AB12 · 野球场 · 需要密码')
  const ofClub = aRoom({ has_password: true, club_id: CLUB, club_name: '萤火' })
  expect(previewFacts('AB12', ofClub)).toBe('房间号 AB12 · 萤火 · 设有密码')
})

// While signed out, not even the code is resolved. The same mounted question goes on by itself
// when the user is set again, and the button then carries the reason why it is disabled.
test('the question waits for a sign-in, and can’t be accepted with the wrong points', async () => {
  const resolve = resolving()
  vi.spyOn(roomApi, 'playerRoomGetRoomInvitePreview').mockResolvedValue(
    aRoom({ points_join_error: '需要 10 积分' }),
  )
  const user = useAccount().currentUser
  useAccount().currentUser = null
  page.show(() => () => h(RoomCodeQuestion, { code: 'ABCD' }))
  await pass()
  expect([text().includes('登录后可查看房间信息'), resolve.mock.calls]).toEqual([true, []])
  useAccount().currentUser = user
  await pass(1000)
  expect(control('积分不符，需要 10 积分').disabled).toBe(true)
})
