import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { ref, type Ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import SideNav from './SideNav.vue'

let featured: { status: Ref<string>; data: Ref<{ items: object[] }> }
vi.mock('../core/resources', () => ({ useResource: () => featured }))
vi.mock('../ui', async (original) => ({
  ...(await original<object>()),
  useMainLayout: () => ({ matches: () => ref(false) }),
}))

beforeEach(() => {
  featured = { status: ref('pending'), data: ref({ items: [] }) }
})

async function open(path: string) {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:rest(.*)*', component: {} }],
  })
  await router.push('/profile')
  await router.push(path)
  const nav = mount(SideNav, {
    props: { expandedGlass: false },
    global: { plugins: [router], directives: { tooltip: {} } },
  })
  return { router, nav, links: () => nav.findAll('a').map((link) => link.attributes('data-guide-nav')) }
}

test('the events page gives way to the clubs once it is known that there are no events', async () => {
  const { router, links } = await open('/events')
  expect(links()).toHaveLength(6)
  featured.status.value = 'error'
  await flushPromises()
  expect(router.currentRoute.value.path).toBe('/events')

  featured.status.value = 'success'
  await flushPromises()
  expect(links()).toEqual(['/clubs', '/lobby', '/growth', '/leaderboard', '/profile'])
  expect(router.currentRoute.value.path).toBe('/clubs')
  router.back()
  await flushPromises()
  expect(router.currentRoute.value.path).toBe('/profile')
})

test.each([
  ['/events/winter-cup', '/events'],
  ['/lobby/recent', '/lobby'],
  ['/room/3', undefined],
])('on %s the link %s is the present one', async (path, active) => {
  featured = { status: ref('success'), data: ref({ items: [{}] }) }
  const { nav } = await open(path)
  const marked = nav.findAll('[aria-current="page"]').map((link) => link.attributes('data-guide-nav'))
  expect(marked).toEqual(active ? [active] : [])
})
