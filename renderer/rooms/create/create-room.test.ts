import { ApiError } from '@vostrala/api/error'
import type { RoomMatch } from '@vostrala/api/records/rooms'
import { beforeEach, expect, test, vi } from 'vitest'
import { h, reactive } from 'vue'
import { initialOverlayState, type OverlayState, type OverlayTarget } from '../../../bridge'
import { api } from '../../core/api'
import { communityApi, roomApi } from '../../core/api/families'
import {
  featureFlags,
  notifyResourceChange,
  readAccountPref,
  useAccount,
  writeAccountPref,
} from '../../core/data'
import { control, field, fill, press, text } from '../../login/as-user.fixture'
import { setActiveRoom, useOverlay } from '../../seat'
import { leaseFor, stateOf } from '../../seat/network.fixture'
import { rememberedRoomPassword } from '../gate'
import { aRoom, becomeStaff, CLUB, holdNext, ME, pass, refusal, useTestPage } from '../gate/rooms.fixture'
import { takeCreatedCloudRoom } from '../widgets'
import { useCreateRoomModel } from './create-room-model'
import CreateRoomDialog from './CreateRoomDialog.vue'
import type { CreateRoomProps } from './room-form'
import { randomRoomName } from './room-names'

const page = useTestPage()
const games = (...codes: string[]) => ({ items: codes.map((code) => ({ code, name: code, logo_url: '' })) })
const matches = (...mine: boolean[]) => mine.map((own, at) => ({ id: at + 1, mine: own }) as RoomMatch)

function createServer() {
  const want = vi.fn(async (target: OverlayTarget) => stateOf(target.roomId))
  const onStateChange = vi.fn((_listener: (state: OverlayState) => void) => () => {})
  const unheard = () => () => {}
  vi.stubGlobal('vostrala', {
    overlay: {
      want,
      onStateChange,
      onReport: unheard,
      onTrace: unheard,
      state: async () => initialOverlayState,
    },
  })
  vi.spyOn(api, 'listAllClubs').mockResolvedValue([{ id: CLUB }] as never)
  vi.spyOn(api, 'getGameTags').mockResolvedValue({ items: [], maxPerRoom: 4 })
  vi.spyOn(roomApi, 'playerRoomListRoomEvents').mockResolvedValue({
    items: [
      { id: 30, title: '别的游戏', game: 'other' },
      { id: 31, title: '联赛', game: 'isles' },
    ],
  })
  const registrations = [30, 31].map((event_id) => ({ event_id, status: 'confirmed' }))
  vi.spyOn(communityApi, 'myRegistrations').mockResolvedValue({ items: registrations } as never)
  return {
    want,
    tellState: (state: OverlayState) => onStateChange.mock.lastCall![0](state),
    games: vi.spyOn(api, 'listRoomGames').mockResolvedValue(games('blocks', 'isles')),
    matches: vi.spyOn(api, 'listEventRoomMatches').mockResolvedValue([]),
    create: vi.spyOn(roomApi, 'playerRoomCreateRoom').mockImplementation(async ({ game }) => aRoom({ game })),
    lease: vi.spyOn(roomApi, 'playerRoomRoomLease').mockImplementation(async () => leaseFor()),
  }
}
let server: ReturnType<typeof createServer>
beforeEach(() => void (server = createServer()))

async function open(props: CreateRoomProps = {}) {
  const close = vi.fn()
  const model = reactive(page.run(() => useCreateRoomModel(props, close)))
  await pass()
  model.form.title = ' 矿洞 '
  return Object.assign(model, { close })
}
const where = () => page.router.currentRoute.value.path

test.each([
  ['the lobby’s game', 'isles', 'blocks', 'isles'],
  ['else the last one', '', 'isles', 'isles'],
  ['else the first', 'gone', 'gone too', 'blocks'],
])('the game is %s', async (_case, initialGame, remembered, game) => {
  writeAccountPref(ME, 'create-room.game', remembered)
  expect((await open({ initialGame })).form.game).toBe(game)
})

test('the games follow the mode; a slow list of the mode before is dropped', async () => {
  featureFlags.cloud_hosts = true
  const { form, choice } = await open({ initialGame: 'isles' })
  const slow = holdNext(server.games)
  form.mode = 'cloud'
  await pass()
  form.mode = 'p2p'
  await pass()
  slow.resolve(games('blocks'))
  await pass()
  expect([form.game, choice.games.items.length]).toEqual(['isles', 2])
})

test('each game has its own tags and remembered points', async () => {
  const model = await open()
  Object.assign(model, { pointsForm: { min: '10', max: '' }, tab: 'advanced' })
  model.form.tags = ['生存']
  await pass()
  model.choice.pickGame('isles')
  await pass()
  expect([model.form.tags, model.pointsForm.min, model.tab]).toEqual([[], '', 'basic'])
  model.choice.pickGame('blocks')
  await pass()
  expect(model.pointsForm.min).toBe('10')
})

test('a room is created, its network brought up as the host’s, and only then entered', async () => {
  featureFlags.cloud_hosts = true
  const model = await open()
  Object.assign(model.form, { password: '88', mode: 'cloud' })
  model.pointsForm = { min: '0', max: '' }
  await pass()
  const network = holdNext(server.want)
  void model.submit()
  void model.submit()
  await pass()
  expect([model.stage, where(), useAccount().currentActiveRoom?.id]).toEqual(['enter', '/', 7])
  network.resolve(stateOf(7))
  await pass()
  const request = {
    title: '矿洞',
    game: 'blocks',
    max_players: 32,
    min_points: 0,
    password: '88',
    mode: 'cloud',
  }
  expect(server.create.mock.calls).toEqual([
    [{ ...request, club_id: null, event_id: null, match_id: null, notice: '', tags: [] }],
  ])
  expect(server.want.mock.lastCall![0].isHost).toBe(true)
  expect([where(), model.close.mock.calls.length]).toEqual(['/room/7', 1])
  expect([rememberedRoomPassword(7), takeCreatedCloudRoom(7)]).toEqual(['88', true])
  expect(readAccountPref(ME, 'create-room.game')).toBe('blocks')
})

type Model = Awaited<ReturnType<typeof open>>
test.each<[string, (model: Model) => unknown, string]>([
  ['a blank title', ({ form }) => (form.title = ' '), ''],
  ['one seat', ({ form }) => (form.max_players = 1), ''],
  ['129 seats', ({ form }) => (form.max_players = 129), ''],
  ['crossed points', (model) => (model.pointsForm = { min: '2', max: '1' }), ''],
  ['no membership', () => (useAccount().myClubs = []), ''],
  ['a seat elsewhere', () => setActiveRoom({ id: 9, title: '九号' }), '你仍在「九号」，请先返回并退出房间'],
])('nothing is created with %s', async (_case, spoil, error) => {
  const model = await open()
  spoil(model)
  await model.submit()
  expect([server.create.mock.calls, model.error]).toEqual([[], error])
})

test.each<[string, (model: Model) => unknown]>([
  ['by the next try', (model) => model.submit()],
  ['when its network comes up after all', () => server.tellState(stateOf(7))],
])('a room whose lease failed is entered %s, and not created twice', async (_case, recover) => {
  const model = await open()
  server.lease.mockRejectedValueOnce(refusal('internal', '服务暂时不可用', 503))
  await model.submit()
  expect(model).toMatchObject({ error: '服务暂时不可用', frozen: true, canSubmit: true })
  await recover(model)
  await pass()
  expect([where(), server.create.mock.calls.length]).toEqual(['/room/7', 1])
})

test('what keeps the network down leads into the room, where it can be removed', async () => {
  const model = await open()
  const message = '缺少组网组件'
  const diagnostics = [{ code: 'backend_missing', severity: 'error', message, fixable: true } as const]
  server.want.mockResolvedValue(stateOf(7, { phase: 'failed', virtualIp: null, diagnostics }))
  await model.submit()
  await pass()
  expect(where()).toBe('/room/7')
})

test('a network that the client brings up by itself meanwhile is no failure of the try that it overtakes', async () => {
  const model = await open()
  holdNext(server.want)
  const tried = model.submit()
  await pass()
  void page.run(useOverlay).enter(7, leaseFor())
  await tried
  expect(model.error).toBe('')
  server.tellState(stateOf(7))
  await pass()
  expect(where()).toBe('/room/7')
})

test("nobody has to wait for a new room's network: it can come up behind the room's page", async () => {
  page.show(() => () => h(CreateRoomDialog))
  await pass()
  await fill('房间名', '矿洞')
  server.want.mockResolvedValue(stateOf(7, { phase: 'connecting' }))
  await press('创建并进入')
  expect(where()).toBe('/')
  await press('后台等待')
  expect(where()).toBe('/room/7')
})

test('a refused game reloads the list; a lapsed membership brings the panel', async () => {
  const model = await open()
  server.create.mockRejectedValueOnce(
    new ApiError(400, { error: { message: '不合法', fields: { game: '已下架' } } }),
  )
  server.games.mockResolvedValue(games('isles'))
  await model.submit()
  await pass()
  expect([model.error, model.form.game]).toEqual(['已下架', 'isles'])

  server.create.mockRejectedValueOnce(refusal('membership_required'))
  vi.spyOn(api, 'refreshMe').mockImplementation(async () => void (useAccount().myClubs = []))
  await model.submit()
  expect(model.panelShown).toBe(true)
})

test('what changes by itself leaves the form as it is filled in, until the user wants to open the room', async () => {
  const model = await open({ initialGame: 'isles' })
  model.form.tags = ['长局']
  server.games.mockRejectedValueOnce(refusal('internal', '服务暂时不可用', 503))
  notifyResourceChange(null)
  await pass()
  expect([model.form.game, model.form.tags, model.canSubmit]).toEqual(['isles', ['长局'], true])

  const { myClubs } = useAccount()
  useAccount().myClubs = []
  await pass()
  expect(model.panelShown).toBe(false)
  await model.submit()
  expect([model.panelShown, server.create.mock.calls]).toEqual([true, []])
  useAccount().myClubs = myClubs
  await pass()
  expect([model.panelShown, model.form.tags]).toEqual([false, ['长局']])
})

test.each([
  [matches(false), 1],
  [matches(false, true), 2],
  [matches(false, false), null],
])(
  'who may only open event rooms gets the first event with its game, and of %o match %s',
  async (list, id) => {
    useAccount().myClubs = []
    server.matches.mockResolvedValue(list)
    await (await open({ clubId: CLUB })).submit()
    expect(server.create.mock.lastCall![0]).toMatchObject({
      club_id: CLUB,
      event_id: 31,
      game: 'isles',
      match_id: id,
    })
  },
)

test('an event whose game is no longer offered is dropped, and then nothing can be opened', async () => {
  useAccount().myClubs = []
  const model = await open({ clubId: CLUB })
  server.games.mockResolvedValue(games('blocks'))
  await model.choice.loadGames()
  await pass()
  expect([model.choice.eventId, model.form.game, model.canSubmit]).toEqual(['', 'blocks', false])
})

test('the relay for all and the staff’s room both need a confirmation', async () => {
  becomeStaff()
  page.show(() => () => h(CreateRoomDialog, { clubId: CLUB }))
  await pass()
  await fill('房间名', ' 矿洞 ')
  await press('高级')
  const relay = document.querySelector<HTMLInputElement>('[type="checkbox"]')!
  relay.click()
  await pass()
  expect(relay.checked).toBe(false)
  await press('开启')

  server.create.mockRejectedValueOnce(refusal('club_staff_confirmation_required'))
  server.lease.mockRejectedValueOnce(refusal('internal', '服务暂时不可用', 503))
  await press('创建并进入')
  expect(text()).toContain('使用俱乐部管理权限创建「矿洞」？')
  await press('确认创建')
  const [first, second] = server.create.mock.calls.flat()
  expect(first).toMatchObject({ force_relay: true, club_staff_confirmed: undefined })
  expect(second).toEqual({ ...first, club_staff_confirmed: true })
  expect([control('继续进入房间').disabled, field('房间名').closest('fieldset')!.disabled]).toEqual([
    false,
    true,
  ])
})

test('the dice never repeat the title', () => {
  vi.spyOn(Math, 'random').mockReturnValue(0)
  expect([randomRoomName('别的'), randomRoomName('快乐开黑小队')]).toEqual(['快乐开黑小队', '快乐冒险分队'])
})
