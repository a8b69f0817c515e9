/*
 * Builds the test data and the surroundings in which a room's page runs: a server that keeps rooms
 * in memory, mocked functions of the desktop bridge, and a Vue app with a router. `useRoomStage`
 * registers hooks that set all this up before each test and unmount the app afterwards. Tests put
 * a room on the server and navigate to it, and the page then loads it through the spied `api`.
 * Network states travel the other way, from `tell` into the page.
 */
import { ApiError } from '@vostrala/api/error'
import type { RoomDetail, RoomMatch, RoomMember, SettleResult } from '@vostrala/api/records/rooms'
import { afterEach, beforeEach, vi } from 'vitest'
import { createApp, h, proxyRefs, type App, type Component, type ShallowUnwrapRef } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import type { GameLaunchReply, GameLaunchState, OverlayState } from '../../../bridge'
import { api } from '../../core/api'
import { installDataLayer } from '../../core/data'
import { leaseFor, pass, stateOf, useTestNetwork } from '../../seat/network.fixture'
import { overflowTitle, tooltip } from '../../ui'
import { useRoomViewModel, type RoomViewModel } from '.'

export { holdNext, pass } from '../../seat/network.fixture'

/** The signed-in user. */
export const ME = 1

/**
 * Makes an error of the kind the API client throws when the server answers with a refusal, as
 * opposed to a failed connection.
 */
export const refusal = (status: number, message = '不行', code = 'refused') =>
  new ApiError(status, { error: { code, message } })

export const member = (id: number, fields: Partial<RoomMember> = {}) =>
  ({
    user_id: id,
    nickname: `玩家${id}`,
    role: 'player',
    virtual_ip: `10.0.0.${id}`,
    ...fields,
  }) as RoomMember

export const match = (id: number, fields: Partial<RoomMatch> = {}) =>
  ({ id, status: 'pending', stage_name: `第${id}轮`, home_name: '红', away_name: '', ...fields }) as RoomMatch

/** A room that user 2 hosts, as a visitor sees it. */
export const visitedRoom = (fields: Partial<RoomDetail> = {}) =>
  ({
    id: 7,
    title: '矿洞',
    code: 'ABC234',
    game: 'blocks',
    status: 'open',
    mode: 'p2p',
    host_user_id: 2,
    host_nickname: '玩家2',
    host_entered_at: '2026-01-01T00:00:00Z',
    force_relay: false,
    locked: false,
    tags: [],
    stream_links: [],
    members: [member(2, { role: 'host' }), member(ME)],
    ...fields,
  }) as RoomDetail
/**
 * The notice makes the seat: the page takes any string, even an empty one, as proof that the user
 * is in the room. `notice: undefined` in `fields` removes it again.
 */
export const seatedRoom = (fields: Partial<RoomDetail> = {}) => visitedRoom({ notice: '', ...fields })
/**
 * `fields` is spread last here and in the other builders, so a test that passes its own `members`
 * replaces the list and has to include the host itself.
 */
export const hostedRoom = (fields: Partial<RoomDetail> = {}) =>
  seatedRoom({ host_user_id: ME, members: [member(ME, { role: 'host' }), member(2)], ...fields })

function createServer() {
  const rooms = new Map<number, RoomDetail>()
  const find = async (id: number) => rooms.get(id) ?? Promise.reject(refusal(404, '没有这间房'))
  // Stores a new object instead of changing the old one, so a room the page already holds doesn't
  // change behind its back. For an unknown id the rejection of `find` passes through.
  const change = async (id: number, fields: Partial<RoomDetail>) =>
    rooms.set(id, { ...(await find(id)), ...fields }).get(id)!
  // Without at least one tag for the game the tag editor would refuse to open.
  vi.spyOn(api, 'getGameTags').mockResolvedValue({ items: [{ id: 1, tag: '生存' }], maxPerRoom: 4 })
  return {
    rooms,
    get: vi.spyOn(api, 'getRoom').mockImplementation(find),
    join: vi.spyOn(api, 'joinRoom').mockImplementation((id) => change(id, { notice: '' })),
    leave: vi.spyOn(api, 'leaveRoom').mockImplementation(async (id) => {
      // Leaving removes the notice, just as joining sets it, so a later load shows the user
      // without a seat.
      await change(id, { notice: undefined })
      return { settled: true, exp: 0 } as SettleResult
    }),
    dismiss: vi.spyOn(api, 'dismissRoom').mockResolvedValue(undefined),
    departed: vi.spyOn(api, 'listDepartedMembers').mockResolvedValue({ members: [] }),
    media: vi.spyOn(api, 'getRoomMediaAvailability').mockResolvedValue({ available: false }),
  }
}

function createMachine() {
  // The games need a pick by default. A test that wants a start to get further has to override
  // `probe`, `pick` or `launch`.
  const needsPick: GameLaunchState = { state: 'needs-pick' }
  return {
    app: {
      ...window.vostrala.app,
      copyText: vi.fn(async (_text: string) => {}),
      openExternal: vi.fn(async (_url: string) => {}),
      popupMenu: vi.fn(async (_items: { label?: string }[]): Promise<string | null> => null),
      listMatchCaptureSources: vi.fn(async () => [{ id: 'window:1', name: '游戏', thumbnail: '' }]),
    },
    overlay: { ...window.vostrala.overlay, setQualityAnchor: vi.fn(async () => {}) },
    games: {
      probe: vi.fn(async (): Promise<GameLaunchState> => needsPick),
      launch: vi.fn(async (): Promise<GameLaunchReply> => ({ ok: false, reason: needsPick })),
      pick: vi.fn(async (): Promise<GameLaunchState> => needsPick),
      clearPick: vi.fn(async (): Promise<GameLaunchState> => ({ state: 'ready', via: 'steam' })),
    },
    voiceWidget: {
      screenPermission: vi.fn(async () => 'granted'),
      requestScreenPermission: vi.fn(async () => 'required'),
      openScreenSettings: vi.fn(async () => {}),
    },
  }
}

/** Gives each test a signed-in page with a router and the real seat and cache. Without `screen`, no view is shown. */
export function useRoomStage(screen?: Component) {
  const network = useTestNetwork()
  let app: App | undefined
  // The component draws nothing; it exists so that the view model gets a real setup scope with
  // lifecycle and injection. `proxyRefs` lets tests read and assign refs without `.value`. `stage`
  // is declared further down, which works because setup runs only after mounting.
  const Model = { setup: () => ((stage.model = proxyRefs(useRoomViewModel())), () => null) }
  // The key forces a new component for each path. Without it the router would reuse the instance
  // between two rooms, and the page would keep the id it read at setup.
  const bareModel = { render: () => h(Model, { key: stage.path() }) }
  const elsewhere = { render: () => null }
  const routes = [
    { name: 'room', path: '/room/:id', component: screen ?? bareModel },
    { name: 'lobby', path: '/lobby', component: elsewhere },
    { name: 'clubs', path: '/clubs', component: elsewhere },
  ]

  // The empty objects are replaced before each test or when a page mounts. Tests must read them
  // through `stage` inside the test, not take them apart outside.
  const stage = {
    network,
    model: {} as ShallowUnwrapRef<RoomViewModel>,
    server: {} as ReturnType<typeof createServer>,
    machine: {} as ReturnType<typeof createMachine>,
    router: {} as ReturnType<typeof createRouter>,
    path: () => stage.router.currentRoute.value.fullPath,
    toast: () => stage.model.notice.current.value?.text,
    async go(path: string) {
      await stage.router.push(path)
      await pass()
    },
    // Overwrites the server's room even if it exists. Opening the path that is already shown
    // mounts nothing new.
    open(room: RoomDetail) {
      stage.server.rooms.set(room.id, room)
      return stage.go(`/room/${room.id}`)
    },
    /** Reports a state of room 7's network to the page, as the main process does. The default is online. */
    async tell(state: Partial<OverlayState> = {}) {
      network.main.states.push(stateOf(7, state))
      await pass()
    },
    // Only fits room 7, because `tell` reports that room's network. Another room's page would
    // ignore the report and show the initial state.
    async enter(room: RoomDetail) {
      await stage.open(room)
      await stage.tell()
    },
  }

  beforeEach(() => {
    // All other requests of the page stay without an answer.
    vi.stubGlobal('fetch', () => new Promise(() => {}))
    // Builds a lease for each request, so entries and reconnections succeed unless a test
    // overrides this.
    network.server.lease.mockImplementation(async () => leaseFor(3_600_000))
    stage.server = createServer()
    // Writes into the global bridge object and returns it, so the mocks in `stage.machine` are the
    // ones the page calls. It must come before mounting, because the page already uses the bridge
    // during setup.
    stage.machine = Object.assign(window.vostrala, createMachine())
    // A memory history begins at '/', which redirects to the lobby, so no room's page exists until
    // a test opens one.
    stage.router = createRouter({
      history: createMemoryHistory(),
      routes: [...routes, { path: '/', redirect: '/lobby' }],
    })
    app = createApp({ render: () => h(RouterView) })
    installDataLayer(app)
    app.use(stage.router).directive('tooltip', tooltip).directive('overflow-title', overflowTitle)
    app.mount(document.body.appendChild(document.createElement('div')))
  })
  afterEach(() => {
    // Unmounting ends the page's effect scopes, and with them its timers and watchers, so none of
    // them runs into the next test.
    app?.unmount()
    document.body.replaceChildren()
  })
  return stage
}
