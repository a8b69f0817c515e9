/*
 * Mounts `usePageServices` in a bare component and checks which services start and stop, and in
 * which order. The mocked services write to one shared `log`. A test decides how the session is
 * restored through `session.restore`, and then signs accounts in and out through the account's
 * data. `since` empties the log, acts, and returns only what that act has added.
 */
import type { CurrentUser } from '@vostrala/api/records/session'
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import { resetAccountData, useAccount } from '../core/data'
import { usePageServices } from './page-services'

/** The services in the order in which they started or, with a minus, stopped. */
const log = vi.hoisted(() => [] as string[])
/**
 * `running('tray')` gives a start function that logs `tray` and returns a stop function that logs
 * `-tray`. It is hoisted because the mock factories below, which use it, are moved above the
 * imports.
 */
const running = vi.hoisted(() => (name: string) => () => {
  log.push(name)
  return () => void log.push(`-${name}`)
})
/**
 * The mocked `ensureSession` looks up `restore` at each call, so a test can replace it until the
 * page is mounted.
 */
const session = vi.hoisted(() => ({ restore: async () => {} }))

vi.mock('../core/session', async (original) => ({
  ...(await original<object>()),
  ensureSession: () => session.restore(),
}))
vi.mock('../ui', () => ({
  trackWindowMaximized: running('maximized'),
  bindWindowVisibility: running('visibility'),
}))
vi.mock('../core/errors', () => ({ installErrorHooks: running('errors') }))
vi.mock('./tray-sync', () => ({ syncTray: running('tray') }))
vi.mock('./voice-widget', () => ({ syncVoiceWidget: running('widget') }))
vi.mock('./push', () => ({ startPushRouting: running('push') }))
vi.mock('./deep-links', () => ({ bindDeepLinks: running('links') }))
vi.mock('../core/updates', () => ({
  startUpdateChecks: running('updates'),
  // The page stops these checks with this function and ignores what `startUpdateChecks` returns,
  // so the minus has to be logged here.
  stopUpdateChecks: () => log.push('-updates'),
}))
vi.mock('../core/directories', () => ({ hydratePeople: async (id: number) => log.push(`people ${id}`) }))
vi.mock('../core/socket', () => ({
  connectSocket: () => log.push('socket'),
  closeSocket: () => log.push('-socket'),
}))
vi.mock('../chat', () => ({ startChatSync: running('chat') }))
vi.mock('../core/catalog', () => ({ loadCatalog: running('catalog') }))
vi.mock('../clubs', () => ({ watchMembershipAlarm: running('alarm') }))
vi.mock('../teaching', () => ({
  finishRoomOnboarding: () => {},
  // Only one of the two tours is logged, so each time the tours are ended leaves one entry.
  finishSoftwareOnboarding: () => log.push('-tours'),
}))
vi.mock('../rooms', () => ({
  watchClipboardJoinCode: running('clipboard'),
}))
vi.mock('../seat', () => ({
  useOverlay: () => ({ leaveInBackground: async () => log.push('-network') }),
}))
vi.mock('./room-services', () => ({ startRoomServices: running('room') }))

let router: Router
const signIn = (id: number) => (useAccount().currentUser = { id } as CurrentUser)
const setState = vi.fn()
/**
 * The tick lets the watchers of the account run before the log is read. The result is a copy,
 * because the next call empties the log in place.
 */
const since = async (act: () => unknown) => {
  log.length = 0
  await act()
  await nextTick()
  return [...log]
}

async function show() {
  router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/login', name: 'login', component: {}, meta: { public: true } },
      { path: '/:rest(.*)*', component: {} },
    ],
  })
  await router.push('/lobby?tab=1')
  // The text shows both flags: `true false` means booted and not failed.
  const root = { setup: usePageServices, template: '{{ booted }} {{ failed }}' }
  return mount(root, { global: { plugins: [router] } })
}

beforeEach(() => {
  resetAccountData()
  log.length = 0
  session.restore = async () => {}
  setState.mockReset()
  vi.stubGlobal('vostrala', {
    app: { reportLifecycle: async (kind: string) => log.push(kind) },
    shell: { setState },
  })
})
afterEach(() => vi.restoreAllMocks())

/**
 * The widget starts during setup, the others once the page is mounted.
 */
const ofWindow = ['widget', 'errors', 'maximized', 'visibility', 'tray']
const entering = (id: number) => [`people ${id}`, 'socket', 'launch']
/**
 * `room` comes last because its code is loaded by a dynamic import.
 */
const ofPage = ['links', 'clipboard', 'alarm', 'catalog', 'room']

test('a restored session starts everything once, and the end of the page stops it all', async () => {
  // The account is set before the page watches it, so `enter` must be called directly, and only
  // once.
  session.restore = async () => void signIn(1)
  const page = await show()
  await vi.waitFor(() => expect(page.text()).toBe('true false'))
  await vi.waitFor(() => expect(log).toContain('room'))
  // The new user id also ends the tours. That entry is dropped, since only the starts are
  // compared.
  const started = log.filter((entry) => entry !== '-tours')
  expect(started).toEqual([...ofWindow, 'chat', 'push', ...entering(1), 'updates', ...ofPage])

  const stopped = await since(() => page.unmount())
  // The account's services stop in the order in which they started, the window's in reverse.
  // `-room` follows even the socket, because its stop waits for a promise.
  expect(stopped.join(' ')).toBe(
    '-tours -updates -widget -push -links -clipboard -alarm ' +
      '-tray -visibility -maximized -catalog -errors -socket -room',
  )
  // The watchers have ended with the page, so a later sign-in starts nothing.
  expect(await since(() => signIn(2))).toEqual([])
})

test('accounts come and go: each gets its socket, the last one its way back', async () => {
  const page = await show()
  await vi.waitFor(() => expect(page.text()).toBe('true false'))
  expect(log).not.toContain('socket')
  expect(await since(() => signIn(1))).toEqual([...entering(1), '-tours'])
  expect(await since(() => signIn(2))).toEqual([...entering(2), '-tours'])
  expect(await since(resetAccountData)).toEqual(['-socket', '-network', '-tours'])
  // The account is 2, the one that has just left, and the address keeps its own query.
  const way = '/login?redirect=/lobby?tab=1&account=2'
  await vi.waitFor(() => expect(router.currentRoute.value.fullPath).toBe(way))
  // The shell hears only of changes between signed in and signed out: `false` at the start, `true`
  // for account 1, `false` at the end. The switch from 1 to 2 reports nothing.
  expect(setState.mock.calls.flat().map(({ signedIn }) => signedIn)).toEqual([false, true, false])

  // Account 3 comes and goes on the sign-in page, which is public, so `leave` doesn't replace the
  // address and the way back still belongs to account 2. The tick in between is needed: without it
  // the watchers would see no change at all.
  signIn(3)
  await nextTick()
  resetAccountData()
  await nextTick()
  expect(router.currentRoute.value.fullPath).toBe(way)
  page.unmount()
})

test('nothing starts for a page that went away while its session was restored', async () => {
  // Gets the real resolve function when the mounted page asks for the session. The page is gone by
  // the time it is called.
  let restored = () => {}
  session.restore = () => new Promise<void>((resolve) => (restored = resolve))
  const page = await show()
  page.unmount()
  expect(await since(restored)).toEqual([])
})

test('a restoration that fails is said, and starts nothing', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  session.restore = () => Promise.reject(new Error('no'))
  const page = await show()
  await vi.waitFor(() => expect(page.text()).toBe('false true'))
  // The window's services start before the session is restored, so they run in spite of the
  // failure.
  expect(log).toEqual(ofWindow)
  page.unmount()
})
