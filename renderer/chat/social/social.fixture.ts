/*
 * Sets the stage for tests of the social model: conversation rows, a signed-in account, and models
 * mounted in a real component. A test calls `signIn` first, which stubs `fetch` and the bridge and
 * resets the account data, and then `show`, `use` or `openSocial`, which mount and wait for the
 * first answers. The `server` that `signIn` returns is the live table, so a test can change an
 * answer between two requests; a call that isn't in it gets `{}`.
 */
import type { Conversation } from '@vostrala/api/records/chat'
import type { CurrentUser } from '@vostrala/api/records/session'
import { flushPromises, mount } from '@vue/test-utils'
import { onTestFinished, vi } from 'vitest'
import { createApp, h, proxyRefs, reactive, ref, type Component } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import type { PopupMenuItem, SocialNavigation } from '../../../bridge'
import { installDataLayer, resetAccountData, useAccount } from '../../core/data'
import { setClientOnlineId, setToken } from '../../core/request'
import { overflowTitle, tooltip } from '../../ui'
import { useSocialModel } from './model/social-model'

// For tests: the real stores, with a fake server that answers from a table and a fake bridge that records its calls.

vi.mock('../../voice', () => ({ useVoice: () => ({}), VoiceBar: () => null }))

export const ME = 1
/**
 * Never mounted. It only holds what the data layer provides, which `show` hands to each component,
 * so all tests of a module share it.
 */
const dataApp = createApp({ render: () => null })
installDataLayer(dataApp)

type Answer = object | (() => object | Promise<object>)

/**
 * Gives a function rather than a `Response`, because the body of a `Response` can be read only
 * once and each request needs its own.
 */
export const refusal = (message: string) => () =>
  Response.json({ error: { code: 'no', message } }, { status: 400 })

/** An answer that doesn't arrive until the test calls `release`. */
export function held() {
  // The promise runs its callback at once, so `resolve` is set before `release` can be called. All
  // requests share this one promise: the first `release` answers them all, and later requests get
  // the same body without waiting.
  let resolve: (body: object) => void
  const promise = new Promise<object>((give) => (resolve = give))
  async function release(body: object = {}) {
    resolve(body)
    await settle()
  }
  return { answer: () => promise, release }
}

/** Waits until the stores have processed all answers that have arrived. */
export async function settle() {
  // An answer can cause further requests, whose answers only come in a later round. Timers, such
  // as the delay of a search, aren't waited for.
  for (let round = 0; round < 4; round += 1) await flushPromises()
}

/** Rows with higher ids are older, so that a list is sorted by id. */
export const row = (id: number, fields: Partial<Conversation> = {}): Conversation => ({
  id,
  kind: 'direct',
  peer_user_id: fields.kind ? 0 : 100 + id,
  club_id: null,
  club_name: null,
  club_avatar_url: null,
  room_id: null,
  room_title: null,
  room_status: null,
  service_member_user_id: 0,
  service_pending: false,
  ai_paused_until: null,
  last_seq: 5,
  last_read_seq: 5 - (fields.unread ?? 0),
  last_mention_seq: 0,
  last_message_at: new Date(1_800_000_000_000 - id * 1000).toISOString(),
  last_body: '',
  last_kind: 'text',
  last_sender_user_id: null,
  last_sender_is_steward: false,
  unread: 0,
  muted: false,
  pinned: false,
  ...fields,
})
/**
 * Because `kind` is passed, `row` sets `peer_user_id` to 0; a plain `row(3)` gets 103. With
 * `unread: 2`, `last_read_seq` becomes 5 - 2 = 3.
 */
export const clubRow = (id: number, clubId: number, fields?: Partial<Conversation>) =>
  row(id, { kind: 'club', club_id: clubId, ...fields })
/** A member's conversation with the staff of club 7. */
export const serviceRow = (id: number, memberId: number, fields?: Partial<Conversation>) =>
  row(id, { kind: 'club_service', club_id: 7, service_member_user_id: memberId, ...fields })

export async function signIn(answers: Record<string, Answer> = {}) {
  const server: Record<string, Answer> = {
    'GET /social/preferences': { presence_visible: true },
    ...answers,
  }
  const calls: { call: string; body: unknown; query: URLSearchParams }[] = []
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, searchParams: query } = new URL(address)
    // The key has no query, so all pages of a list share one entry. Tests find the query in what
    // `sent` returns.
    const call = `${init.method} ${pathname.replace('/api/v1', '')}`
    const body = init.body && JSON.parse(init.body as string)
    // Recorded before the answer is awaited, so that `sent` also shows requests that are still
    // held back.
    calls.push({ call, body, query })
    const answer = server[call] ?? {}
    const reply = typeof answer === 'function' ? await answer() : answer
    return reply instanceof Response ? reply : Response.json(reply)
  })

  const listeners = new Set<(request: SocialNavigation) => void>()
  const machine = {
    prefs: { get: async () => ({ accounts: [], token: null }), set: async () => {} },
    app: {
      info: async () => ({ version: '1.0.0' }),
      diagnosticEvent() {},
      setOnlineSession: async () => 1,
      copyText: vi.fn(async (_text: string) => {}),
      popupMenu: vi.fn(async (_items: PopupMenuItem[]): Promise<string | null> => null),
    },
    chatCache: { get: vi.fn(async (): Promise<unknown> => null), set: async () => {} },
    peopleCache: { get: async () => null, set: async () => {} },
    notifications: { view: vi.fn() },
    social: {
      open: vi.fn(async (request: SocialNavigation) => listeners.forEach((listener) => listener(request))),
      // The comma expression adds the listener and returns the function that removes it. `open`
      // above passes its request straight to these listeners.
      onNavigate: (listener: (request: SocialNavigation) => void) => (
        listeners.add(listener),
        () => listeners.delete(listener)
      ),
    },
  }
  vi.stubGlobal('vostrala', machine)

  localStorage.clear()
  await setToken('token')
  await setClientOnlineId('online')
  // The data layer outlives a single test, so what the last one left has to go before the new user
  // is set.
  resetAccountData()
  const account = useAccount()
  account.currentUser = { id: ME } as CurrentUser
  const sent = (call: string) => calls.filter((made) => made.call === call)
  return { server, sent, machine, account }
}

export async function show(component: Component, props: object = {}, provide: Record<symbol, unknown> = {}) {
  const page = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component: page },
      { path: '/clubs', name: 'clubs', component: page },
    ],
  })
  // Done before mounting, so that setup code already finds a resolved route.
  await router.push('/')
  const wrapper = mount(component, {
    props,
    attachTo: document.body,
    global: {
      plugins: [router],
      provide: { ...dataApp._context.provides, ...provide },
      directives: { tooltip, overflowTitle },
    },
  })
  // Unmounting stops the watchers of the model, which would otherwise keep reacting during the
  // next test.
  onTestFinished(() => wrapper.unmount())
  await settle()
  return { wrapper, router }
}

/** Creates a part of a model inside a component, as a view does. */
export async function use<Model extends object>(create: () => Model) {
  let model!: Model
  // Mounting runs `setup` synchronously, so `model` is set by the time it is returned. Creating it
  // there gives it injection and a scope that ends with the component.
  const shown = await show({ setup: () => ((model = create()), () => h('div')) })
  return { ...shown, model: proxyRefs(model) }
}

export async function openSocial(fullscreenMode = false) {
  // Reactive, so that a test can change `fullscreenMode` after mounting and the model reacts.
  const props = reactive({ fullscreenMode, mainInteraction: 0 })
  /** The values of all `fullscreenChange` events, by which the main window learns whether the page covers it. */
  const told: boolean[] = []
  const used = await use(() => useSocialModel(props, (_event, open) => told.push(open), ref(280)))
  const listed = () => used.model.filteredConversations.map(({ id }) => id)
  // `proxyRefs` unwraps only the model's own keys, so the ref inside `notice` still needs
  // `.value`. `listed` and `noticed` are functions, to give the state at the time of the call.
  return { ...used, props, told, listed, noticed: () => used.model.notice.current.value?.text }
}
