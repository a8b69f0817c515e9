/*
 * Mounts invite cards and the dialog for switching rooms with a real router and data layer, and
 * checks the requests, the texts and the resulting path. Time, the server API and the
 * `IntersectionObserver` are replaced: `pass` moves the clock, mocks give the answers, and
 * `scrollTo` moves the cards in or out of view. `show` joins these steps and returns a reader of
 * the current path. The answer to a card's first request has to be set before `show`, since the
 * request goes out during it.
 */
import type { ChatMessage } from '@vostrala/api/records/chat'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { h, ref, type VNodeChild } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { api } from '../../core/api'
import { installDataLayer, refreshInviteRooms, resetAccountData, useAccount } from '../../core/data'
import { NoAnswerError } from '../../core/request'
import InviteMessage from './InviteMessage.vue'
import SwitchRoomDialog from './SwitchRoomDialog.vue'

/**
 * The mock factory below runs while the imports are loaded, before ordinary constants exist.
 * `vi.hoisted` creates `leave` early enough for it.
 */
const { leave } = vi.hoisted(() => ({ leave: vi.fn() }))
// The rest of the module stays real, so the rules about entering a room are tested along with the
// card.
vi.mock('../../seat', async (original) => ({ ...(await original<object>()), useOverlay: () => ({ leave }) }))
vi.mock('../../core/api', () => ({
  api: Object.fromEntries(
    ['getRoomInvitePreview', 'resolveRoomCode', 'getRoom', 'leaveRoom', 'dismissRoom'].map((name) => [
      name,
      vi.fn(),
    ]),
  ),
}))
enableAutoUnmount(afterEach)

const preview = vi.mocked(api.getRoomInvitePreview)
const asked = () => preview.mock.calls.map(([id]) => id)
/**
 * The async variant also runs promise callbacks, so `pass()` without a time lets answers that are
 * ready arrive.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const text = () => document.body.textContent
/**
 * An `aria-label` takes precedence over the text. If no button matches, the result is undefined
 * and the test fails at its first use.
 */
const button = (name: string) =>
  [...document.querySelectorAll('button')].find(
    (one) => (one.getAttribute('aria-label') ?? one.textContent.trim()) === name,
  )!

/**
 * By default the room can be entered: it is open, its host has come, two of four places are taken,
 * and it belongs to no club. Each test overrides only what it is about.
 */
const room = (part = {}) =>
  ({
    title: '夜车',
    game: 'mc',
    status: 'open',
    host_entered_at: 'then',
    player_count: 2,
    max_players: 4,
    club_name: '萤火',
    ...part,
  }) as never
const card = (room_id: number) =>
  h(InviteMessage, {
    message: { kind: 'invite', payload: { room_id, code: 'ABCD' } } as unknown as ChatMessage,
  })

/**
 * The callbacks of the observers that are connected. `scrollTo` tells all of them the same ratio,
 * so the cards of a test come into view and leave it together.
 */
const observers = new Set<(entries: unknown[]) => void>()
const scrollTo = (intersectionRatio: number) => observers.forEach((tell) => tell([{ intersectionRatio }]))

beforeEach(() => {
  vi.useFakeTimers()
  // This also drops the implementations of the mocks, so the default answers are set again below.
  vi.resetAllMocks()
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(readonly tell: (entries: unknown[]) => void) {}
      observe = () => observers.add(this.tell)
      disconnect = () => observers.delete(this.tell)
    },
  )
  resetAccountData()
  // Set after the reset, because `useInviteRoomDetail` watches no room without a current user.
  useAccount().currentUser = { id: 1 } as never
  preview.mockResolvedValue(room())
  vi.mocked(api.leaveRoom).mockResolvedValue(undefined as never)
  vi.mocked(api.dismissRoom).mockResolvedValue(undefined as never)
  leave.mockResolvedValue('stopped')
})
afterEach(() => void vi.useRealTimers())

/**
 * A card counts as seen after 120 ms in view, so the default is just long enough for its first
 * request. The second route catches the other paths, such as `/clubs` and `/lobby`.
 */
async function show(render: () => VNodeChild, inViewFor = 120) {
  const component = { render: () => null }
  const routes = [
    { name: 'room', path: '/room/:id', component },
    { path: '/:rest(.*)', component },
  ]
  const router = createRouter({ history: createMemoryHistory(), routes })
  mount({ render }, { attachTo: document.body, global: { plugins: [installDataLayer, router] } })
  await pass()
  // Comes after mounting, because the observers to be told are only registered then.
  scrollTo(1)
  await pass(inViewFor)
  return () => router.currentRoute.value.fullPath
}

describe('the poller', () => {
  test('asks for four rooms at a time', async () => {
    // Each request stays open until its function in this list is called, so the test decides when
    // a place becomes free.
    const answers: (() => void)[] = []
    preview.mockImplementation(() => new Promise((resolve) => answers.push(() => resolve(room()))))
    await show(() => [1, 2, 3, 4, 5, 6].map(card))
    await pass(10_000)
    expect(asked()).toEqual([1, 2, 3, 4])
    answers[1]!()
    await pass()
    expect(asked()).toEqual([1, 2, 3, 4, 5])
    // Takes the latest request first. Answering room 5 frees a place for room 6, whose request
    // joins the list and is answered next. Room 2 is answered a second time, which does nothing to
    // a settled promise.
    while (answers.length > 0) {
      answers.pop()!()
      await pass()
    }
    expect(asked()).toEqual([1, 2, 3, 4, 5, 6])
  })

  test('asks once in 30 s for two cards of a room, at once for a push, and not at all out of view', async () => {
    await show(() => [card(1), card(1)])
    await pass(29_000)
    expect(asked()).toEqual([1])
    await pass(1000)
    // No card shows room 2, so only room 1 is asked for. Its three requests come from the first
    // view, the 30 s that have passed, and this push.
    void refreshInviteRooms([1, 2])
    await pass()
    expect(asked()).toEqual([1, 1, 1])
    scrollTo(0)
    await pass(90_000)
    expect(asked()).toHaveLength(3)
  })

  test('follows a push that came while it was asking with one more request', async () => {
    // The request goes out at the end of the 120 ms in `show`, so its 100 ms are still ahead when
    // the two pushes come. Together they cause one more request, whose answer brings the 3/4.
    preview.mockImplementationOnce(() => new Promise((resolve) => setTimeout(resolve, 100, room())))
    preview.mockResolvedValue(room({ player_count: 3 }))
    await show(() => card(1))
    void refreshInviteRooms([1])
    void refreshInviteRooms([1])
    expect(asked()).toEqual([1])
    await pass(100)
    expect([asked(), text()]).toEqual([[1, 1], expect.stringContaining('3/4')])
  })

  test('never asks for a closed room again', async () => {
    preview.mockResolvedValue(room({ status: 'closed' }))
    await show(() => card(1))
    // Even a push doesn't reopen the question once the room is known to be closed.
    void refreshInviteRooms([1])
    await pass(90_000)
    expect(asked()).toEqual([1])
  })

  test('waits as long as the server says', async () => {
    // The time counts from before `show`. After 59 s the wait is still on; the next 5 s contain
    // the first tick past the 60 s, and that one asks again.
    preview.mockRejectedValueOnce(Object.assign(new Error(), { status: 429, retryAt: Date.now() + 60_000 }))
    await show(() => card(1))
    await pass(59_000)
    expect([asked(), text()]).toEqual([[1], expect.stringContaining('正在查看这间房…')])
    await pass(5000)
    expect([asked(), button('上车').disabled]).toEqual([[1, 1], false])
  })

  test('keeps asking for a room of which a silent server says nothing', async () => {
    // Without an answer nothing is known about the room, so the card shows that it is loading
    // rather than that the room has ended. One tick later it asks again.
    preview.mockRejectedValueOnce(new NoAnswerError())
    await show(() => card(1))
    expect(text()).toContain('正在查看这间房…')
    await pass(5000)
    expect([asked(), button('上车').disabled]).toEqual([[1, 1], false])
  })

  test('stops with the account', async () => {
    await show(() => card(1))
    resetAccountData()
    await pass(90_000)
    expect(asked()).toEqual([1])
  })
})

describe('the card', () => {
  test('loads nothing when it is scrolled past', async () => {
    // One millisecond short of counting as seen. The code comes from the message itself, so the
    // title can be shown without a request.
    await show(() => card(1), 119)
    scrollTo(0)
    await pass(10_000)
    expect([asked(), text()]).toEqual([[], expect.stringMatching(/房间 ABCD.*正在查看这间房…/)])
  })

  // Together with the rows below, this pins the order of the checks in `stateOf`. A missing host
  // comes before the club, and the club before the lock: a guest of the locked club room is sent
  // to the club. Staff may enter a full room, but not a locked one. A path of `/` means that the
  // click led nowhere.
  const full = { club_id: 8, player_count: 4, has_password: true }
  test.each([
    ['an open room', {}, 'guest', /夜车.*房间号 ABCD.*的房间.*2\/4/, '上车', '/room/1'],
    ['a room without its host', { host_entered_at: undefined, club_id: 8 }, 'guest', /准备中/, '上车', '/'],
    ['a full room', full, 'member', /已满员.*需要密码/, '上车', '/'],
    ['a full room', full, 'staff', /设有密码/, '上车', '/room/1'],
    ['a locked room', { ...full, locked: true }, 'staff', /已锁车门/, '上车', '/'],
    [
      'a club’s room',
      { ...full, locked: true },
      'guest',
      /仅「萤火」的会员可以上车/,
      '了解俱乐部',
      '/clubs?club=8',
    ],
    [
      'a room for other points',
      { points_join_error: '至少 9 分' },
      'guest',
      /积分不符/,
      '积分不符，至少 9 分',
      '/',
    ],
    ['a closed room', { status: 'closed' }, 'guest', /房间号 ABCD/, '已结束', '/'],
  ])('of %s (%j) for a %s', async (_case, part, who, shown, action, path) => {
    useAccount().myClubs = [{ club_id: 8, subscribed: who === 'member' } as never]
    useAccount().stewardClubs = who === 'staff' ? [{ id: 8 } as never] : []
    preview.mockResolvedValue(room(part))
    const place = await show(() => card(1))
    expect(text()).toMatch(shown)
    button(action).click()
    await pass()
    expect(place()).toBe(path)
  })

  test('of a boarding code finds its room and brings the password along, through the switch', async () => {
    vi.mocked(api.resolveRoomCode).mockResolvedValue(7)
    vi.mocked(api.getRoom).mockRejectedValue(new Error())
    // Being in room 3 makes the first click open the dialog instead of moving on, which is why the
    // path is still `/` after it. The password has to survive this detour and ends up in the
    // query.
    useAccount().currentActiveRoom = { id: 3, title: '旧房' }
    const place = await show(() => h(InviteMessage, { joinCode: { roomCode: 'ABCD', password: 'pw' } }))
    button('上车').click()
    await pass()
    expect(place()).toBe('/')
    button('退出并上车').click()
    await pass()
    expect([place(), useAccount().currentActiveRoom]).toEqual(['/room/7?pwd=pw', null])
  })

  test('of a code that can’t be looked up asks again while it is in view', async () => {
    const resolve = vi.mocked(api.resolveRoomCode).mockRejectedValue(new NoAnswerError())
    await show(() => h(InviteMessage, { joinCode: { roomCode: 'ABCD', password: '' } }))
    // Out of view, both the look-up and its timer rest, so 10 s add no request.
    scrollTo(0)
    await pass(10_000)
    expect(resolve).toHaveBeenCalledOnce()
    scrollTo(1)
    await pass(120)
    // Set only after the card has been seen again, so the success has to come from a tick of the
    // timer.
    resolve.mockResolvedValue(7)
    await pass(5000)
    expect(button('上车').disabled).toBe(false)
  })

  test('of a code that leads nowhere has ended', async () => {
    // A 404 is an answer, so it isn't repeated: with no room id to wait for, the state becomes
    // `gone` instead of `loading`.
    vi.mocked(api.resolveRoomCode).mockRejectedValue(Object.assign(new Error(), { status: 404 }))
    await show(() => h(InviteMessage, { joinCode: { roomCode: 'ABCD', password: '' } }))
    expect(button('已结束').disabled).toBe(true)
  })
})

describe('switching rooms', () => {
  // The user has id 1, so `host_user_id` decides whether they are the host of the old room.
  // Closing removes the dialog from the page, and an empty `text()` then proves that it has
  // closed.
  async function ask(mode: string, host_user_id: number, players: number[]) {
    useAccount().currentActiveRoom = { id: 3, title: '旧房' }
    const members = players.map((user_id) => ({ user_id, role: 'player' }))
    vi.mocked(api.getRoom).mockResolvedValue({ mode, host_user_id, members } as never)
    const open = ref(true)
    const target = { id: 7, title: '新房' }
    return show(() => open.value && h(SwitchRoomDialog, { target, onClose: () => (open.value = false) }))
  }

  // The user's own id among the players doesn't count as company: a host of 1 with players [1] is
  // alone, with [2] is not. Only the cloud host with company gets a choice between dismissing the
  // room and leaving it.
  test.each([
    ['cloud', 2, [1], /继续会先退出「旧房」，再进入「新房」。\s*取消/],
    ['p2p', 1, [], /你是「旧房」的房主，房里没有别人了——退出会解散这间房。/],
    ['p2p', 1, [2], /退出后会自动让位给最早加入且仍在房内的普通玩家。/],
    ['cloud', 1, [1], /房里没有别人了——继续会解散「旧房」，再进入「新房」。/],
    ['cloud', 1, [2], /房间与云主机保持运行.*解散旧房并进入.*离开并进入/],
  ])(
    'from a %s room of host %i with players %j says what will happen',
    async (mode, host, players, words) => {
      await ask(mode, host, players)
      expect(text()).toMatch(words)
    },
  )

  test('dismisses the old room once when its host wants that', async () => {
    const place = await ask('cloud', 1, [2])
    const dismiss = button('解散旧房并进入')
    dismiss.click()
    // The second click comes before the first request has been answered, and must not send another
    // one.
    dismiss.click()
    await pass()
    expect([vi.mocked(api.dismissRoom).mock.calls, vi.mocked(api.leaveRoom).mock.calls]).toEqual([[[3]], []])
    expect([place(), text()]).toEqual(['/room/7', ''])
  })

  // Failing to leave properly doesn't keep the user from the new room. The path stays `/` only if
  // another entry has taken over or the account is gone; the dialog closes in each case.
  test.each([
    ['the server refuses', () => vi.mocked(api.leaveRoom).mockRejectedValue(new Error()), '/room/7'],
    [
      'the server never answers',
      () => vi.mocked(api.leaveRoom).mockReturnValue(new Promise(() => {})),
      '/room/7',
    ],
    ['the network can’t be stopped', () => leave.mockRejectedValue(new Error()), '/room/7'],
    ['there is no network', () => leave.mockResolvedValue('nothing-to-stop'), '/room/7'],
    ['another entry has taken over', () => leave.mockResolvedValue('superseded'), '/'],
    [
      'the account goes',
      () => vi.mocked(api.leaveRoom).mockImplementation(async () => resetAccountData() as never),
      '/',
    ],
  ])('ends when %s', async (_case, arrange, path) => {
    const place = await ask('p2p', 2, [1])
    // Replaces the defaults of `beforeEach` for this case, before the click that uses them.
    arrange()
    button('退出并上车').click()
    // Long enough for the case without an answer, where the switch has to go ahead by itself.
    await pass(20_000)
    expect([place(), text()]).toEqual([path, ''])
  })
})
