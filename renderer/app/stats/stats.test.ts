import { afterEach, expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'

vi.mock('../../core/request', () => ({ apiBase: () => 'https://api.example/api/v1' }))

afterEach(() => void vi.unstubAllGlobals())

test('a page is named by its pattern, and only where a navigation arrived', async () => {
  const send = vi.fn(async (_address: string, _init: RequestInit) => Response.json({}))
  vi.stubGlobal('fetch', send)
  const { initStats } = await import('./index')
  const view = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: ['/lobby', '/room/:id', '/club'].map((path) => ({ path, component: view })),
  })
  router.beforeEach((to) => to.path !== '/club')
  initStats(router)

  await router.push('/lobby?from=x')
  await router.push('/club')
  await router.push('/room/42?pwd=secret')
  expect(send.mock.calls.map(([address]) => address)).toEqual(
    Array.from({ length: 2 }, () => 'https://api.example/stats/api/send'),
  )
  const pages = send.mock.calls.map(([, init]) => JSON.parse(String(init.body)).payload.url)
  expect(pages).toEqual(['/lobby', '/room/:id'])
})
