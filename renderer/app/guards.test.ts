import type { ActiveRoom, CurrentUser } from '@vostrala/api/records/session'
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter, type RouteRecordRaw, type Router } from 'vue-router'
import { featureFlags, installDataLayer, resetAccountData, useAccount } from '../core/data'
import { installGuards, pageComing } from './guards'
import { routes } from './routes'

const gateRoomEntry = vi.hoisted(() => vi.fn())
const abandonRoomEntry = vi.hoisted(() => vi.fn())
const listFeaturedEvents = vi.hoisted(() => vi.fn())
vi.mock('../rooms', async (original) => ({ ...(await original<object>()), abandonRoomEntry, gateRoomEntry }))
vi.mock('../core/api/events', () => ({ listFeaturedEvents }))
vi.mock('../core/session', async (original) => ({
  ...(await original<object>()),
  ensureSession: async () => {},
}))

installDataLayer(createApp({}))
let router: Router
const events = (count: number) => ({
  items: Array.from({ length: count }, () => ({})),
  registered: [],
  mine: [],
})

function signIn(id: number, room: ActiveRoom | null = null) {
  useAccount().currentUser = { id } as CurrentUser
  useAccount().currentActiveRoom = room
}
async function goes(...paths: string[]) {
  for (const path of paths) await router.push(path)
  return router.currentRoute.value.fullPath
}

beforeEach(() => {
  resetAccountData()
  featureFlags.realname = false
  gateRoomEntry.mockReset().mockResolvedValue(true)
  listFeaturedEvents.mockReset().mockResolvedValue(events(1))
  const bare = routes.map((route) => ('component' in route ? { ...route, component: {} } : route))
  router = createRouter({ history: createMemoryHistory(), routes: bare as RouteRecordRaw[] })
  installGuards(router)
})

const seat = { id: 7, title: '七号' }
test.each<[string, { user?: ActiveRoom | null; featured?: () => Promise<unknown> }, string[], string]>([
  ['signed out, to a room', {}, ['/room/42?pwd=a'], '/login?redirect=/room/42?pwd=a'],
  ['signed in, to the sign-in page', { user: null }, ['/login'], '/events'],
  ['an unknown path', { user: null }, ['/nowhere'], '/events'],
  ['no featured events', { user: null, featured: async () => events(0) }, ['/'], '/clubs'],
  ['events that fail to load', { user: null, featured: () => Promise.reject(new Error()) }, ['/'], '/events'],
  ['a feature that is off', { user: null }, ['/clubs?a=1', '/events/realname-cup'], '/events'],
  ['with a seat, the first page', { user: seat }, ['/lobby'], '/room/7'],
  ['with a seat, the second page', { user: seat }, ['/lobby', '/lobby'], '/lobby'],
  ['with a seat, back from paying', { user: seat }, ['/payment/result/A1'], '/payment/result/A1'],
])('%s', async (_case, { user, featured }, paths, end) => {
  if (user !== undefined) signIn(1, user)
  if (featured) listFeaturedEvents.mockImplementation(featured)
  expect(await goes(...paths)).toBe(end)
})

test('a server that never names its events keeps nobody on the start screen', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  signIn(1)
  listFeaturedEvents.mockReturnValue(new Promise(() => {}))
  const end = goes('/')
  await vi.advanceTimersByTimeAsync(3000)
  expect(await end).toBe('/events')
})

test('a session that ends on the way does not arrive', async () => {
  await goes('/login')
  signIn(1)
  gateRoomEntry.mockImplementation(async () => {
    resetAccountData()
    return true
  })
  expect(await goes('/room/7')).toBe('/login?redirect=/room/7')
})

test('signing in again, and switching accounts, leads back to the seat once more', async () => {
  signIn(1, seat)
  await goes('/lobby', '/clubs')
  resetAccountData()
  await goes('/login')
  signIn(1, seat)
  expect(await goes('/lobby')).toBe('/room/7')
  signIn(2, { id: 8, title: '' })
  expect(await goes('/lobby')).toBe('/room/8')
})

test('the gate is asked for each room once, with a plain password', async () => {
  signIn(1)
  await goes('/lobby', '/room/7?pwd=a', '/room/7?pwd=b', '/room/8?pwd=a&pwd=b')
  expect(gateRoomEntry.mock.calls).toEqual([
    [7, 'a'],
    [8, ''],
  ])
})

test('the gate hears that the user has turned to another page, or to the one that is there', async () => {
  signIn(1)
  abandonRoomEntry.mockClear()
  await goes('/room/7', '/lobby')
  expect(abandonRoomEntry).toHaveBeenCalledOnce()
  gateRoomEntry.mockReturnValue(new Promise(() => {}))
  void router.push('/room/8')
  await goes('/lobby')
  expect(abandonRoomEntry).toHaveBeenCalledTimes(2)
})

test('a refused room leaves the user on their page, or at the start on the first one', async () => {
  signIn(1)
  gateRoomEntry.mockResolvedValue(false)
  expect(await goes('/room/7')).toBe('/events')
  expect(await goes('/lobby', '/room/7')).toBe('/lobby')
  expect(document.title).toBe('房间 · 沃斯拉')
})

test('a slow page is told of until one is there; the title is that of the newer one', async () => {
  signIn(1)
  let answer = (_in: boolean) => {}
  gateRoomEntry.mockReturnValue(new Promise((resolve) => (answer = resolve)))
  const slow = router.push('/room/7')
  await vi.waitFor(() => expect(gateRoomEntry).toHaveBeenCalled())
  expect(pageComing.value).toBe(true)
  await goes('/lobby')
  expect(pageComing.value).toBe(false)
  answer(false)
  await slow
  expect(router.currentRoute.value.path).toBe('/lobby')
  expect(document.title).toBe('野球场 · 沃斯拉')
})

test.each([
  ['the checkout’s return', '/payment/result/A1', {}, '/room/7'],
  [
    'the checkout’s return, whose page still loads',
    '/payment/result/A1',
    () => new Promise(() => {}),
    '/room/7',
  ],
  ['any other page', '/clubs', {}, '/clubs'],
])('a seat taken at the gate after %s', async (_case, path, component, end) => {
  signIn(1)
  router.addRoute({ name: 'payment-result', path: '/payment/result/:orderNo', component })
  await goes('/lobby')
  let answer = (_in: boolean) => {}
  gateRoomEntry.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const entering = router.push('/room/7')
  await flushPromises()
  void router.push(path)
  await flushPromises()
  answer(true)
  await entering
  await flushPromises()
  expect(router.currentRoute.value.path).toBe(end)
})
