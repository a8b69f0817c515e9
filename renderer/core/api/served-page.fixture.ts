/*
 * Builds the surroundings for component tests. `useServedPage` registers its own hooks, so it must
 * be called where Vitest accepts them, and the object it returns is shared by the tests there. A
 * request reaches the stubbed `fetch`, which logs it in `calls`, looks up its route in
 * `served.answers` and replies with the result. Before each test, log and table are emptied and
 * only `GET /me` gets an answer.
 */
import type { ClubMembership, FeatureFlags } from '@vostrala/api/records/session'
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, vi } from 'vitest'
import { createApp, h, type Component, type Plugin } from 'vue'
import { featureFlags, installDataLayer, useAccount } from '../data'
import { setClientOnlineId, setToken } from '../request'

// For tests: shows components to a signed-in user, with fake time and a server that answers from a table.

type Answer = (body: Record<string, unknown>, query: URLSearchParams) => unknown

export const NOW = Date.parse('2026-01-30T12:00:00+08:00')
export const DAY = 86_400_000
/**
 * Takes an offset in ms, so `at(-DAY)` is the same time on the day before. The result is in UTC:
 * noon at +08:00 reads as 04:00.
 */
export const at = (fromNow: number) => new Date(NOW + fromNow).toISOString()

export const never = () => new Promise(() => {})
/**
 * Returns a function, so it fits into the table of answers. Each request gets a new `Response`,
 * because a body can be read only once.
 */
export const refusal = (message: string, fields?: object) => () =>
  Response.json({ error: { code: 'refused', message, fields } }, { status: 400 })

/** An answer that the test gives later. */
export function held() {
  // Requests wait here in the order in which they came, and `give` answers the oldest. It throws
  // if none is waiting, so the request must have been sent before.
  const waiting: ((reply: unknown) => void)[] = []
  return {
    answer: () => new Promise((resolve) => void waiting.push(resolve)),
    async give(reply: unknown) {
      waiting.shift()!(reply)
      await pass()
    },
  }
}

export async function pass(milliseconds = 0) {
  await vi.advanceTimersByTimeAsync(milliseconds)
  // A reply can cause a render that sends the next request, so one flush may not reach the end of
  // such a chain.
  for (let round = 0; round < 3; round += 1) await flushPromises()
}

export function useServedPage(features: (keyof FeatureFlags)[]) {
  installDataLayer(createApp({ render: () => null }))
  const shown: VueWrapper[] = []
  const calls: { route: string; body: Record<string, unknown> }[] = []
  const user = { id: 7, nickname: '小满', avatar_url: '' }
  const app = {
    diagnosticEvent: () => {},
    setOnlineSession: async () => 1,
    copyText: vi.fn(async (_text: string) => {}),
    openExternal: vi.fn(async (_url: string) => {}),
    openPaymentWindow: vi.fn(async (_orderNo: string, _url: string) => {}),
    closePaymentWindow: vi.fn(async (_orderNo: string) => {}),
  }

  const served = {
    app,
    /** The server's answers by method and path, such as "GET /me". */
    answers: {} as Record<string, Answer>,
    /** Returns the bodies of all requests to a route. */
    sent: (route: string) => calls.filter((call) => call.route === route).map(({ body }) => body),
    /** Sets the memberships that the page knows of. */
    hold(...memberships: Partial<ClubMembership>[]) {
      useAccount().myClubs = memberships as ClubMembership[]
    },
    /** Sets the memberships that the next `/me` contains. */
    tell(...memberships: Partial<ClubMembership>[]) {
      // `{ club_id: 3 }` becomes `{ id: 3, club_id: 3 }`. An `id` that the test gives itself wins,
      // as the entry is spread last.
      const clubs = memberships.map((entry) => ({ id: entry.club_id, ...entry }))
      served.answers['GET /me'] = () => ({ user, clubs })
    },
    switchAccount: () => setToken(crypto.randomUUID()),
    /** `props` may be a function that reads reactive values. */
    async show(component: Component, props: object = {}, plugins: Plugin[] = []) {
      // The function is called during each render, so a change of a reactive value that it reads
      // renders the component again.
      const render = () => h(component, typeof props === 'function' ? props() : props)
      const wrapper = mount(
        { render },
        { attachTo: document.body, global: { plugins: [installDataLayer, ...plugins] } },
      )
      shown.push(wrapper)
      await pass()
      return wrapper
    },
  }

  beforeEach(async () => {
    // Only these are faked. Others, such as `setImmediate`, keep running in real time.
    vi.useFakeTimers({
      now: NOW,
      toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
    })
    vi.stubGlobal('fetch', async (address: string, { method, body, signal }: RequestInit) => {
      const url = new URL(address)
      // The route leaves out the prefix, so a GET of `/api/v1/me` is logged as "GET /me". A
      // request without a body counts as an empty object.
      const call = {
        route: `${method} ${url.pathname.replace('/api/v1', '')}`,
        body: JSON.parse(String(body ?? '{}')),
      }
      calls.push(call)
      // Lets an aborted request fail even if its answer never comes. It relies on a signal being
      // passed with the request.
      const gone = new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
      // A route without an answer is refused with its name in the message, so a test shows which
      // entry it lacks.
      const answer = served.answers[call.route] ?? refusal(`no answer for ${call.route}`)
      const reply = await Promise.race([answer(call.body, url.searchParams), gone])
      return reply instanceof Response ? reply : Response.json(reply)
    })
    const saving = { set: async () => {} }
    window.vostrala = { app, prefs: saving, chatCache: saving } as unknown as typeof window.vostrala
    await served.switchAccount()
    await setClientOnlineId('online')
    // A copy, so that a test which sets the nickname doesn't change `user`, which `/me` returns in
    // later tests too.
    useAccount().currentUser = { ...user } as never
    for (const name of features) featureFlags[name] = true
    // Comes after the setup above, so that requests which it may send don't appear in the log.
    calls.length = 0
    served.answers = {}
    // Must follow the reset of `answers`, which would remove the entry made here.
    served.tell()
  })

  afterEach(() => {
    // `splice(0)` empties the list while the loop gets its wrappers, so the next test starts with
    // none.
    for (const wrapper of shown.splice(0)) if (wrapper.exists()) wrapper.unmount()
    // The mocks in `app` are created once for all tests, so calls recorded in one test must not
    // reach the next.
    vi.resetAllMocks()
    vi.useRealTimers()
  })
  return served
}
