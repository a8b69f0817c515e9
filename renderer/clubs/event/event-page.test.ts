import { expect, test, vi } from 'vitest'
import { h, provide, reactive, ref } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { invalidateResources } from '../../core/api'
import { at, held, never, pass, useServedPage } from '../../core/api/served-page.fixture'
import { control, fill, press, text } from '../../login/as-user.fixture'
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

test('all teams are listed, and a new one’s dialog stays until the page knows it', async () => {
  const team = (id: number) => ({ id, name: `队伍${id}`, member_count: 1, captain_nickname: '' })
  const teams = Array.from({ length: 12 }, (_, index) => team(index + 1))
  const registration = { event_id: 5, status: 'confirmed', team_id: null as number | null, role: 'captain' }
  const known = held()
  Object.assign(page.answers, {
    'GET /events/cup': () => eventOf({ self_service_teams: true }),
    'GET /events/cup/bracket': () => ({}),
    'GET /events/5/my-results': () => ({}),
    'GET /events/5/teams': () => ({ items: teams }),
    'GET /my/registrations': () => ({ items: [{ ...registration }] }),
    'POST /events/5/my-team': () => {
      teams.push(team(13))
      registration.team_id = 13
      page.answers['GET /my/registrations'] = known.answer
      return {}
    },
  })
  await open('/events/cup')
  const names = () => [...document.querySelectorAll('.team b')].map((name) => name.textContent)
  expect(names()).toEqual(teams.map(({ name }) => name))

  await press('建队')
  await fill('队伍名称', '队伍13')
  control('创建队伍').click()
  await pass()
  expect(text()).toContain('提交中…')
  await known.give({ items: [registration] })
  expect(text()).not.toContain('提交中…')
  expect(text()).toContain('我在「队伍13」· 队长')
  expect(names().at(-1)).toBe('队伍13')
  expect(document.querySelector('.team.mine b')?.textContent).toBe('队伍13')
})

test('that there is no match to report is only said once the matches are known', async () => {
  const matches = held()
  Object.assign(page.answers, {
    'GET /events/cup': () => eventOf(),
    'GET /events/cup/bracket': matches.answer,
    'GET /events/5/my-results': () => ({}),
    'GET /my/registrations': () => ({ items: [{ event_id: 5, status: 'confirmed', team_id: 1 }] }),
  })
  await open('/events/cup')
  expect(text()).not.toContain('暂无可提交的场次')
  await matches.give({})
  expect(text()).toContain('暂无可提交的场次')
})

test('a server that does late what the user was told had failed takes the form and the failure away', async () => {
  Object.assign(page.answers, {
    'GET /events/cup': () => eventOf(),
    'GET /events/cup/bracket': () => ({}),
    'GET /events/5/my-results': () => ({}),
    'GET /my/registrations': () => ({}),
    'POST /events/5/register': never,
    'POST /events/5/cancel-registration': never,
  })
  await open('/events/cup')
  await press('立即报名')
  await press('提交报名')
  await pass(33_000)
  expect(text()).toContain('服务端没有及时响应')
  page.answers['GET /my/registrations'] = () => ({
    items: [{ event_id: 5, status: 'confirmed', team_id: null }],
  })
  await pass(3000)
  expect(document.querySelector('dialog')).toBeNull()

  await press('取消报名')
  await pass(33_000)
  invalidateResources(['my-registrations'])
  await pass()
  expect(text()).toContain('服务端没有及时响应')
  page.answers['GET /my/registrations'] = () => ({})
  await pass(3000)
  expect(text()).not.toContain('服务端没有及时响应')
  control('立即报名')
})

test('whoever waits on the page can sign up as soon as the time has come, and until it is over', async () => {
  Object.assign(page.answers, {
    'GET /events/cup': () => eventOf({ enroll_starts_at: at(60_000), enroll_ends_at: at(120_000) }),
    'GET /events/cup/bracket': () => ({}),
    'GET /my/registrations': () => ({}),
  })
  await open('/events/cup')
  expect(control('报名还没开始')).toHaveProperty('disabled', true)
  await pass(61_000)
  expect(control('立即报名')).toHaveProperty('disabled', false)
  await pass(60_000)
  expect(control('报名已经截止')).toHaveProperty('disabled', true)
})

test('who can’t sign up again any more is asked before they leave', async () => {
  const registration = { event_id: 5, status: 'confirmed', team_id: 1 as number | null, role: 'member' }
  const sent = () => [
    ...page.sent('POST /events/5/leave-team'),
    ...page.sent('POST /events/5/cancel-registration'),
  ]
  Object.assign(page.answers, {
    'GET /events/cup': () => eventOf({ self_service_teams: true, enroll_ends_at: at(60_000) }),
    'GET /events/cup/bracket': () => ({}),
    'GET /events/5/my-results': () => ({}),
    'GET /events/5/teams': () => ({ items: [{ id: 1, name: '雪人', member_count: 2 }] }),
    'GET /my/registrations': () => ({ items: [registration] }),
    'POST /events/5/leave-team': () => ({}),
    'POST /events/5/cancel-registration': () => ({}),
  })
  await open('/events/cup')
  await press('退出队伍')
  expect(sent()).toHaveLength(1)
  await pass(60_000)
  for (const name of ['退出队伍', '取消报名']) {
    await press(name)
    expect(text()).toContain('报名已经截止')
    await press('取消')
  }
  expect(sent()).toHaveLength(1)
  page.answers['GET /my/registrations'] = never
  await press('取消报名')
  await press('退出活动')
  expect(sent()).toHaveLength(2)
  await pass(3000)
  expect(text()).not.toContain('取消报名')
})

test('the panel’s address stays marked as copied, the share text for a moment', async () => {
  const registration = { event_id: 5, status: 'confirmed', team_id: null, panel_url: 'panel.test:27015' }
  Object.assign(page.answers, {
    'GET /events/cup': () => eventOf({}),
    'GET /events/cup/bracket': () => ({}),
    'GET /events/5/my-results': () => ({}),
    'GET /my/registrations': () => ({ items: [registration] }),
  })
  await open('/events/cup')
  await press('复制地址')
  await press('复制分享链接')
  expect(page.app.copyText.mock.calls[0]).toEqual(['panel.test:27015'])
  expect(text()).toContain('已复制分享文案')
  await pass(2000)
  expect(text()).not.toContain('已复制分享文案')
  expect(text()).toContain('已复制')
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
