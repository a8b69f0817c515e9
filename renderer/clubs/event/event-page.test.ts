import { expect, test, vi } from 'vitest'
import { h, provide, reactive, ref } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { invalidateResources } from '../../core/api'
import { pass, useServedPage } from '../../core/api/served-page.fixture'
import { text } from '../../login/as-user.fixture'
import { teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import { eventOf } from './event.fixture'
import EventDetailView from './EventDetailView.vue'

const page = useServedPage([])

async function open(path: string, view: object = EventDetailView) {
  const routes = [
    { name: 'event-detail', path: '/events/:slug', component: view },
    { path: '/:rest(.*)*', component: { render: () => null } },
  ]
  const router = createRouter({ history: createMemoryHistory(), routes })
  await router.push(path)
  await page.show(RouterView, {}, [router])
  return async (next: string) => {
    await router.push(next)
    await pass()
  }
}
const title = () => document.querySelector('h1')?.textContent

test('an event that was looked at before keeps its own record when all are asked for again', async () => {
  for (const slug of ['cup', 'league'])
    Object.assign(page.answers, {
      [`GET /events/${slug}`]: () => eventOf({ slug, title: slug }),
      [`GET /events/${slug}/bracket`]: () => ({}),
    })
  page.answers['GET /my/registrations'] = () => ({})
  const go = await open('/events/cup')
  await go('/events/league')
  expect(title()).toBe('league')
  invalidateResources(['event-detail'])
  await pass()
  await go('/events/cup')
  expect(title()).toBe('cup')
})

test('on a tour’s demo data the page shows its parts and asks the server nothing', async () => {
  const { fields, actions } = teachingModelSchemas.EventDetailView
  const query = () => reactive({ loading: ref(false), errorText: ref(''), asyncStatus: ref('idle') })
  const model = () => ({
    ...Object.fromEntries(
      actions.map((name) => [name, () => expect.unreachable(`${name} is closed in a tour`)]),
    ),
    ...Object.fromEntries(Object.entries(structuredClone(fields)).map(([name, value]) => [name, ref(value)])),
    eventQuery: query(),
    teamsQuery: query(),
    bracketQuery: query(),
    registrationsQuery: query(),
    event: ref(eventOf({ rules: '尊重队友', cover_url: 'data:image/svg+xml,' })),
    eventTierText: {},
    enrollPhaseText: { open: '报名中' },
    eventTime: () => '11/7 20:00',
    phase: ref('open'),
    status: ref('报名中'),
    enrollOpen: ref(true),
    signupLabel: ref('报名参加'),
  })
  const scope = { id: 'tour', model } as unknown as TeachingScope
  const fetch = vi.spyOn(globalThis, 'fetch')
  await open('/events/demo', {
    setup: () => (provide(teachingScopeKey, scope), () => h(EventDetailView)),
  })
  const targets = ['.event-hero', '.facts', 'section[aria-labelledby="event-rules"]', '.participation']
  expect(targets.filter((target) => document.querySelectorAll(target).length !== 1)).toEqual([])
  expect(document.querySelector('[aria-label="展开查看头图"]')).toBeNull()
  expect(text()).toContain('报名参加')
  expect(fetch).not.toHaveBeenCalled()
})
