/*
 * Builds rooms, memberships, refusals and accounts from defaults that a test overrides in part,
 * and mounts composables or views on a router kept in memory. `useTestPage` registers its own
 * hooks, so a test file calls it at its top level. Before a test, the clock is faked first, then a
 * new router and an empty view are set up, and then the user signs in. Afterwards the views go
 * first, then the account, flags, mocks and clock that they used.
 */
import { ApiError } from '@vostrala/api/error'
import type { RoomDetail, RoomSummary } from '@vostrala/api/records/rooms'
import type { ClubMembership, CurrentUser } from '@vostrala/api/records/session'
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, vi } from 'vitest'
import { defineComponent, h, shallowRef, type VNode } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { featureFlags, installDataLayer, resetAccountData, useAccount } from '../../core/data'
import { overflowTitle, provideMainLayout, tooltip } from '../../ui'

// A signed-in page with fake timers, for the tests of the gate, the join codes, the lobby and the creation of rooms.

export { holdNext, pass } from '../../seat/network.fixture'

export const ME = 1
export const CLUB = 5

export const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString()
export const refusal = (code: string, message = code, status = 403) =>
  new ApiError(status, { error: { code, message } })

/**
 * An open room of no club with one of four seats taken. `part` is spread last, so even an explicit
 * `undefined` replaces a default, as with `{ host_entered_at: undefined }`.
 */
export const aRoom = (part: Partial<RoomDetail & RoomSummary> = {}) =>
  ({
    id: 7,
    code: 'ABCDEF',
    title: '七号',
    game: 'blocks',
    club_id: null,
    club_name: '',
    event_id: null,
    host_user_id: 2,
    host_nickname: '阿房',
    host_entered_at: inDays(0),
    created_at: inDays(0),
    status: 'open',
    player_count: 1,
    max_players: 4,
    locked: false,
    has_password: false,
    tags: [],
    points_join_error: '',
    members: [],
    ...part,
  }) as RoomDetail & RoomSummary

export const membership = (part: Partial<ClubMembership> = {}) =>
  ({ club_id: CLUB, access_until: inDays(1), subscribed: true, banned_at: null, ...part }) as ClubMembership

/**
 * The user starts with a membership of club 5 that ends in one day. The reset comes before the
 * assignments, so that it can't undo them.
 */
export function signIn(user: Partial<CurrentUser> = {}) {
  resetAccountData()
  useAccount().currentUser = { id: ME, phone: '138', realname_verified: true, ...user } as CurrentUser
  useAccount().myClubs = [membership()]
}

export function becomeStaff() {
  const account = useAccount()
  account.stewardClubs = [{ id: CLUB }] as typeof account.stewardClubs
}

export function useTestPage() {
  const mounted: VueWrapper[] = []
  const Blank = { render: () => null }
  const newRouter = () =>
    createRouter({ history: createMemoryHistory(), routes: [{ path: '/:rest(.*)*', component: Blank }] })

  /** Runs `setup` in a view of the page, and renders what it returns. */
  function show(setup: () => () => VNode | VNode[] | null) {
    const View = defineComponent({ setup })
    // The layout is provided by a parent of the view, because a Vue component can't inject what it
    // has provided itself.
    const Frame = defineComponent(() => {
      provideMainLayout(shallowRef(null))
      return () => h(View)
    })
    const global = { plugins: [installDataLayer, page.router], directives: { tooltip, overflowTitle } }
    mounted.push(mount(Frame, { attachTo: document.body, global }))
  }

  // Mounting runs `setup` synchronously, so `model` is set before it is returned. Its watchers
  // live until `close`.
  function run<Model>(create: () => Model): Model {
    let model!: Model
    show(() => {
      model = create()
      return () => null
    })
    return model
  }

  // `splice(0)` also empties the list, so a test may close the page itself without a second
  // unmount in `afterEach`.
  const close = () => mounted.splice(0).forEach((wrapper) => wrapper.unmount())
  const page = { router: newRouter(), show, run, close }

  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
    localStorage.clear()
    // The page requests names and pictures for every host that it shows. These requests get an empty answer.
    vi.stubGlobal('fetch', async () => Response.json({ items: [] }))
    page.router = newRouter()
    run(() => {})
    signIn()
  })
  afterEach(() => {
    close()
    resetAccountData()
    for (const flag of Object.keys(featureFlags)) Object.assign(featureFlags, { [flag]: false })
    vi.restoreAllMocks()
    vi.unstubAllGlobals()
    vi.useRealTimers()
  })
  return page
}
