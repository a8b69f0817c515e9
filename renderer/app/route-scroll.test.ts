/*
 * Mounts a small app whose pages scroll and checks that each path gets its own offset back until
 * the account is reset.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { useTemplateRef } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { resetAccountData } from '../core/data'
import { keepRouteScroll } from './route-scroll'

test('each path comes back to its own offset, and a new account starts at the top', async () => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/room/:id', component: { template: '<div class="page">{{ $route.path }}</div>' } },
      { path: '/lobby', component: { template: '<div class="page" />' } },
      { path: '/clubs', component: { template: '<div class="page"><div class="club-content" /></div>' } },
    ],
  })
  await router.push('/lobby')
  const root = {
    setup: () => keepRouteScroll(useTemplateRef<HTMLElement>('area')),
    template: '<main ref="area"><RouterView /></main>',
  }
  const view = mount(root, { attachTo: document.body, global: { plugins: [router] } })
  // Finds the element that scrolls: `.club-content` on the clubs page, and the page itself
  // elsewhere.
  const shown = () => view.get('.page:not(:has(.club-content)), .club-content').element
  const go = async (path: string) => {
    await router.push(path)
    await flushPromises()
    return shown().scrollTop
  }

  await flushPromises()
  shown().scrollTop = 300
  expect(await go('/room/7')).toBe(0)
  shown().scrollTop = 70
  // Both rooms use the same route and component, so the offset of 70 must not carry over.
  expect(await go('/room/8')).toBe(0)
  expect(await go('/clubs')).toBe(0)
  shown().scrollTop = 90
  expect(await go('/room/7')).toBe(70)
  // The query isn't part of the key, so another tab keeps the offset.
  expect(await go('/room/7?tab=2')).toBe(70)
  expect(await go('/clubs')).toBe(90)
  expect(await go('/lobby')).toBe(300)

  // Forgets the stored offsets, so paths that had 70 and 300 open at 0.
  resetAccountData()
  expect(await go('/room/7')).toBe(0)
  expect(await go('/lobby')).toBe(0)
  view.unmount()
})
