/*
 * Tests the lobby's model with faked `api` methods, and the whole view where wording matters.
 * `open` runs the model in the test page and waits for its first load. Most tests then change a
 * filter, the keyword or a held reply, and compare the requests sent and the rooms left. Much of
 * it is about timing: replies that come late, hang or fail must not show wrong rooms or claim that
 * there are none.
 */
import type { QuickMatchRoom } from '@vostrala/api/records/rooms'
import { beforeEach, expect, test, vi, type MockInstance } from 'vitest'
import { h, reactive } from 'vue'
import { api } from '../../core/api'
import { communityApi } from '../../core/api/families'
import { featureFlags, refreshLobbyRooms, refreshResources } from '../../core/data'
import { useWorkspace } from '../../core/workspace'
import { control, press, text } from '../../login/as-user.fixture'
import { setActiveRoom } from '../../seat'
import { aRoom, holdNext, pass, refusal, signIn, useTestPage } from '../gate/rooms.fixture'
import { useRoomRealname } from '../room-realname'
import { useLobbyModel } from './lobby-model'
import LobbyView from './LobbyView.vue'
import { onlineCountLabel } from './online-count'

// Only `displayName` is replaced, so a search by host has a known name to find: host 3 is Old
// Wang.
vi.mock('../../people/display-name', async (original) => ({
  ...(await original<object>()),
  displayName: (id: number) => (id === 3 ? 'Old Wang' : '玩家'),
}))

const page = useTestPage()
const rooms = [aRoom({ id: 1, title: 'Mine 矿洞' }), aRoom({ id: 2, code: 'QWERTY', host_user_id: 3 })]
/**
 * `total` can be larger than the rooms given, which fakes further pages without building them.
 */
const reply = (items = rooms, total = items.length) => ({ items, total, page: 1, page_size: 50 })
let list: MockInstance<typeof api.listRooms>

beforeEach(() => {
  list = vi.spyOn(api, 'listRooms').mockResolvedValue(reply())
  vi.spyOn(api, 'getRoomStats').mockResolvedValue({ total_players: 0, total_rooms: 0, games: {} })
  vi.spyOn(api, 'getGameTags').mockResolvedValue({ items: [{ id: 1, tag: 'b' }], maxPerRoom: 4 })
})

async function open() {
  // `reactive` unwraps the model's refs, so the tests can read and assign `model.game` without
  // `.value`.
  const model = reactive(page.run(useLobbyModel))
  await pass()
  return model
}
const ids = (shown: { id: number }[]) => shown.map(({ id }) => id)

test('another game empties the tags and starts at page 1, in one request', async () => {
  // 120 rooms make three pages, so the request for page 9 below ends at page 3.
  list.mockResolvedValue(reply(rooms, 120))
  const model = await open()
  // The lobby starts with all games, for which no tags are loaded.
  expect(api.getGameTags).not.toHaveBeenCalled()
  model.game = 'blocks'
  model.toggleFilterTag('b')
  model.toggleFilterTag('a')
  // All changes up to here happen before the first wait, so they end in one key for the list.
  model.goPage(9)
  await pass()
  expect(list).toHaveBeenLastCalledWith(expect.objectContaining({ game: 'blocks', tags: 'a,b', page: 3 }))
  list.mockClear()
  model.game = 'isles'
  await pass()
  // Exactly one call: had the tags or the page been reset later, a list with the old ones would
  // have been requested first.
  expect(list.mock.calls).toEqual([[expect.objectContaining({ game: 'isles', tags: '', page: 1 })]])
})

test('a page that no longer exists gives way to the last; each visit starts at the first', async () => {
  // A page left over from an earlier visit, which the model must ignore.
  useWorkspace().lobbyPage = 2
  list.mockResolvedValue(reply(rooms, 101))
  const model = await open()
  expect(model.page).toBe(1)
  model.goPage(3)
  await pass()
  // With 51 rooms only two pages remain, while the user is on the third.
  list.mockResolvedValue(reply(rooms, 51))
  await model.refreshRooms()
  await pass()
  expect([model.page, model.pageCount]).toEqual([2, 2])
})

type Lobby = Awaited<ReturnType<typeof open>>
// Each row is another way to ask again. Only the last one returns a model, because it closes the
// page and opens a new lobby.
test.each<[string, (model: Lobby) => Promise<Lobby | void>]>([
  ['the button', (model) => model.refreshRooms()],
  ['a push', () => refreshLobbyRooms([{ game: 'blocks' }], [])],
  ['the next tick', async () => (await pass(30_000), refreshResources(null, true))],
  ['coming back', () => (page.close(), open())],
])('after a refresh that got no answer, %s brings the newest rooms', async (_way, ask) => {
  const model = await open()
  // From here on the real `listRooms` runs, so that its own handling of a silent server is tested.
  // Rooms 1 and 2 are already loaded.
  list.mockRestore()
  // Never answers by itself, and rejects only when the caller aborts, as a hanging connection
  // would.
  const silence = (_url: string, { signal }: RequestInit) =>
    new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
  vi.stubGlobal('fetch', silence)
  void model.refreshRooms()
  // Long enough for the request to be given up. The refresh then ends and the old rooms stay.
  await pass(31_000)
  expect([model.refreshingRooms, ids(model.filtered)]).toEqual([false, [1, 2]])
  vi.stubGlobal('fetch', async () => Response.json(reply([aRoom({ id: 3 })])))
  const shown = (await ask(model)) ?? model
  await pass()
  expect(ids(shown.filtered)).toEqual([3])
})

test('whoever refreshes is not kept waiting for a first load that hangs', async () => {
  // Holds only the first load. The refresh sends its own request, which the default reply answers.
  holdNext(list)
  const model = await open()
  await model.refreshRooms()
  expect([model.loading, ids(model.filtered)]).toEqual([false, [1, 2]])
})

test('the rooms of one game never stand under another, also after a rating had all lists fetched anew', async () => {
  // Each room is titled with the game that was asked for, so a list shown under the wrong game
  // gives itself away.
  list.mockImplementation(async ({ game } = {}) => reply([aRoom({ title: game })]))
  const model = await open()
  // Visits both games, so that a list of each has been loaded before the rating.
  for (const game of ['isles', 'blocks']) {
    model.game = game
    await pass()
  }
  page.close()
  vi.spyOn(communityApi, 'rateRoom').mockResolvedValue({ score: 5 } as never)
  await api.rateRoom({ roomId: 7, score: 5 })
  // The workspace still holds `blocks`, so the switch to `isles` goes from one earlier list to
  // another.
  const back = await open()
  back.game = 'isles'
  await pass()
  expect(back.filtered.map(({ title }) => title)).toEqual(['isles'])
})

test('the sort by reputation goes with its flag', async () => {
  featureFlags.reputation = true
  useWorkspace().lobbySort = 'rating'
  const model = await open()
  expect(model.sort).toBe('rating')
  featureFlags.reputation = false
  await pass()
  expect(model.sort).toBe('points')
})

// The rows match by title, by part of the host's name and by full code, all regardless of case.
// The last is one character short, so it matches no code and isn't looked up either.
test.each([
  ['mine', [1]],
  ['WANG', [2]],
  ['qwerty', [2]],
  ['qwert', []],
])('searching for %s', async (keyword, found) => {
  const model = await open()
  model.keyword = keyword
  expect(ids(model.filtered)).toEqual(found)
})

test('a room code is looked up once the typing rests, and only its own answer counts', async () => {
  const model = await open()
  list.mockClear()
  // Neither is a code: the first contains a zero, the second has seven characters. Both rest for
  // the full pause and still send nothing.
  for (const keyword of ['ZZZZZ0', 'ZZZZZZZ']) {
    model.keyword = keyword
    await pass(300)
  }
  model.keyword = 'YYYYYY'
  // One millisecond less than the pause, so this code is never sent.
  await pass(299)
  // Holds the reply for the code typed next, until a newer one has been answered.
  const late = holdNext(list)
  model.keyword = 'xxxxxx'
  await pass(300)
  // The second room has another code and must be dropped, while the lower-case code of the first
  // still counts as equal.
  list.mockResolvedValue(reply([aRoom({ id: 8, code: 'zzzzzz' }), aRoom({ id: 9 })]))
  model.keyword = 'zzzzzz'
  await pass(300)
  // The answer to the older code arrives last and must not replace room 8.
  late.resolve(reply([aRoom({ code: 'XXXXXX' })]))
  await pass()
  expect(list.mock.calls).toEqual([[{ code: 'XXXXXX' }], [{ code: 'ZZZZZZ' }]])
  expect(ids(model.filtered)).toEqual([8])
})

test('until it is known which rooms there are, the old ones stay, marked, and nobody is told that there are none', async () => {
  page.show(() => () => h(LobbyView))
  await pass()
  const says = (...words: string[]) => words.map((word) => text().includes(word))
  // Replies are used in the order of the calls: the first goes to the list of the new game, the
  // second to the lookup by code.
  const [filtered, found] = [holdNext(list), holdNext(list)]
  useWorkspace().lobbyGame = 'isles'
  await pass()
  expect(says('Mine 矿洞', '加载中…', '没有符合条件的房间')).toEqual([true, true, false])
  filtered.resolve(reply([]))
  await pass()
  expect(says('Mine 矿洞', '加载中…', '没有符合条件的房间')).toEqual([false, false, true])

  useWorkspace().lobbyKeyword = 'ZZZZZZ'
  await pass(300)
  // The list is known to be empty, but the code is still being looked up, so it is too early to
  // say that there is no room.
  expect(says('加载中…', '没有符合条件的房间')).toEqual([true, false])
  found.reject(refusal('internal', '忙', 500))
  await pass()
  expect(says('忙', '没有符合条件的房间')).toEqual([true, false])
  // Only a request with a code finds a room now, so the retry must repeat the lookup and not just
  // the list.
  list.mockImplementation(async ({ code } = {}) => reply(code ? [aRoom({ code, title: '朋友的车' })] : []))
  await press('重试')
  await pass()
  expect(says('朋友的车')).toEqual([true])
})

test('a quick match needs a game, tells its failure, and drops the batch of an earlier game', async () => {
  // Only the first request fails. The attempt without a game sends none, so the failure is left
  // for `blocks`.
  const match = vi.spyOn(api, 'matchRooms').mockRejectedValueOnce(refusal('internal', '忙', 500))
  const model = await open()
  await model.openMatch()
  expect([model.matching, model.matchError, match.mock.calls]).toEqual([true, '先选一个游戏再匹配', []])
  model.game = 'blocks'
  await model.openMatch()
  expect([model.matchError, model.matchLoading]).toEqual(['忙', false])

  // Keeps the batch for `blocks` open while the user moves on to `isles`.
  const late = holdNext(match)
  void model.openMatch()
  model.game = 'isles'
  match.mockResolvedValue([rooms[1]] as unknown as QuickMatchRoom[])
  await model.openMatch()
  // The late batch is empty. If it counted, it would wipe out room 2.
  late.resolve([])
  await pass()
  expect([ids(model.matches), model.matchError]).toEqual([[2], ''])
  model.game = 'blocks'
  void model.openMatch()
  // Checked without waiting: the matches of the other game are gone before the new reply arrives.
  expect([ids(model.matches), model.matchLoading]).toEqual([[], true])
})

// Expected are whether the creation dialog is open, whether the real name is asked for, and the
// path. The third user lacks both name and phone, which shows that the name is asked for first.
test.each([
  ['a verified user', () => {}, [true, false, '/']],
  ['a user in a room', () => setActiveRoom({ id: 7, title: '七号' }), [false, false, '/']],
  [
    'one without a verified name',
    () => signIn({ realname_verified: false, phone: null }),
    [false, true, '/'],
  ],
  ['one without a phone', () => signIn({ phone: null }), [false, false, '/profile']],
])('creating a room as %s', async (_case, prepare, expected) => {
  prepare()
  const model = await open()
  model.openCreateRoom()
  await pass()
  const { roomRealnameOpen } = useRoomRealname()
  expect([model.creating, roomRealnameOpen.value, page.router.currentRoute.value.path]).toEqual(expected)
  // Another account signs in. This matters in the first row, where the dialog was open.
  signIn({ id: 2 })
  await pass()
  expect(model.creating).toBe(false)
})

test('one hide flag shows the toggle on, and one press turns both off', async () => {
  // Only one of the two flags is set. The press must clear it, not set the other one as well.
  useWorkspace().lobbyHidePassword = true
  list.mockResolvedValue(reply([]))
  page.show(() => () => h(LobbyView))
  await pass()
  expect(control('可加入').getAttribute('aria-pressed')).toBe('true')
  expect(text()).toContain('可加入筛选正开着')
  await press('可加入')
  expect(useWorkspace()).toMatchObject({ lobbyHideLocked: false, lobbyHidePassword: false })
})

// Up to 99 the number is exact, and from 100 on it is rounded down to full hundreds.
test.each([
  [99, '99 人在线'],
  [100, '100+人在线'],
  [950, '900+人在线'],
])('%i players read %s', (count, label) => expect(onlineCountLabel(count)).toBe(label))

test.each([
  ['list', 'list'],
  ['grid', 'cards'],
])('the stored layout %s gives %s, and a change is stored', async (stored, layout) => {
  localStorage.setItem('vostrala.rooms.layout', stored)
  // The module may already be loaded with another layout. After the reset, the import below
  // evaluates it again with the stored value in place.
  vi.resetModules()
  const { roomsLayout } = await import('./rooms-layout')
  expect(roomsLayout.value).toBe(layout)
  // Picks the other layout, so that there is a real change to store.
  roomsLayout.value = layout === 'list' ? 'cards' : 'list'
  await pass()
  expect(localStorage.getItem('vostrala.rooms.layout')).toBe(roomsLayout.value)
})
