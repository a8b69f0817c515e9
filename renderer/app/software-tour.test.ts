import type { CurrentUser } from '@vostrala/api/records/session'
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { createApp, effectScope, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { installDataLayer, resetAccountData, useAccount } from '../core/data'
import { updateDialogOpen } from '../core/updates'
import { openPasswordPrompt } from '../rooms/gate'
import { useRoomRealname } from '../rooms/room-realname'
import { offerSoftwareTour } from './software-tour'

const watchSoftwareOnboarding = vi.hoisted(() => vi.fn())
const listFeaturedEvents = vi.hoisted(() => vi.fn())
vi.mock('../tours', () => ({ watchSoftwareOnboarding }))
vi.mock('../core/api/events', () => ({ listFeaturedEvents }))

const router = createRouter({
  history: createMemoryHistory(),
  routes: [{ path: '/:rest(.*)*', component: {} }],
})
const app = createApp({}).use(router)
installDataLayer(app)
let scope = effectScope()

async function offer(featured: Promise<unknown>) {
  useAccount().currentUser = { id: 1, realname_verified: false } as CurrentUser
  listFeaturedEvents.mockReturnValue(featured)
  await router.push('/lobby')
  scope = effectScope()
  app.runWithContext(() => scope.run(() => offerSoftwareTour(ref(true))))
  await flushPromises()
  const [, mayStart, includeEvents] = watchSoftwareOnboarding.mock.lastCall!
  return { mayStart, includeEvents }
}

afterEach(() => {
  scope.stop()
  resetAccountData()
  updateDialogOpen.value = false
})

const room = { id: 7, title: '七号' }
test.each<[string, () => unknown]>([
  ['on a page below the top level', () => router.push('/lobby/recent')],
  ['with a seat in a room', () => (useAccount().currentActiveRoom = room)],
  [
    'while a room asks for its password',
    () => void openPasswordPrompt({ ...room, club_id: null, club_name: '' }),
  ],
  ['while a real name is asked for', () => useRoomRealname().requireRoomRealname()],
  ['while an update is offered', () => (updateDialogOpen.value = true)],
])('the tour does not start %s', async (_case, interfere) => {
  const { mayStart } = await offer(Promise.resolve({ items: [{}] }))
  expect(mayStart()).toBe(true)
  await interfere()
  expect(mayStart()).toBe(false)
})

test('the tour waits for the events, and skips their step when there are none', async () => {
  let answer = (_list: unknown) => {}
  const { mayStart, includeEvents } = await offer(new Promise((resolve) => (answer = resolve)))
  expect([mayStart(), includeEvents()]).toEqual([false, true])
  answer({ items: [] })
  await flushPromises()
  expect([mayStart(), includeEvents()]).toEqual([true, false])
})
