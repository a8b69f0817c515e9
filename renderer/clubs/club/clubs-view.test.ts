import { expect, test, vi } from 'vitest'
import { computed, h, provide, ref, shallowRef } from 'vue'
import { text } from '../../login/as-user.fixture'
import { pass, useTestPage } from '../../rooms/gate/rooms.fixture'
import { teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas, type TeachingView } from '../../teaching/schemas'
import ClubsView from './ClubsView.vue'
import { timeline } from './gatherings/timeline'
import { useCarousel } from './hero/carousel'

const page = useTestPage()

const clubs = ['一起建造俱乐部', '周末开黑俱乐部'].map((name, place) => ({
  id: -10 - place,
  name,
  description: '',
  online_count: 18,
  theme_color: '#df4b12',
  avatar_url: '',
  background_url: '',
  banner_url: '',
  tags: [],
  links: [],
  announcement: `${name}的公告`,
}))
const clubId = ref(-10)
const demo: Partial<Record<TeachingView, object>> = {
  ClubsView: {
    showClubRail: ref(true),
    railClubs: ref(clubs),
    clubId,
    selected: computed(() => clubs.find(({ id }) => id === clubId.value)),
    openClub: (id: number) => (clubId.value = id),
    canCreateRoom: ref(true),
    joinedClub: ref({ subscribed: true }),
  },
}

/** A model as strict as a real tour's: an action that the tour doesn't supply throws. */
function model(view: TeachingView) {
  const { fields, actions } = teachingModelSchemas[view]
  return {
    ...Object.fromEntries(Object.entries(structuredClone(fields)).map(([name, value]) => [name, ref(value)])),
    ...Object.fromEntries(
      (actions as string[]).map((name) => [name, () => expect.unreachable(`${view}.${name} called`)]),
    ),
    ...demo[view],
  }
}

test('a tour shows the clubs on its own data, and its last button leads to the other club', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch')
  const club = (id: number) => clubs.find((entry) => entry.id === id)
  const scope = { id: 'tour', presentation: { overview: ref(true) }, club, model }
  page.show(() => {
    provide(teachingScopeKey, scope as unknown as TeachingScope)
    return () => [h('div', { id: 'teaching-titlebar-tour' }), h(ClubsView)]
  })
  await pass()
  const find = (target: string) => document.querySelector<HTMLElement>(target)!
  expect(text()).toContain('已加入俱乐部')
  find('.hero-actions button').click()
  find('.club-rail button:last-child').click()
  await pass()
  expect(find('.club-hero h1').textContent).toBe('周末开黑俱乐部')
  expect(find('.announcement').textContent).toBe('公告 · 周末开黑俱乐部的公告')
  expect(fetched).not.toHaveBeenCalled()
})

test('gatherings stand in order, and the first of each day names it', () => {
  const now = new Date(2026, 2, 12, 20).getTime()
  const start = (day: number, hour: number) => new Date(2026, 2, day, hour).toISOString()
  const starts = [start(14, 9), start(13, 0), start(12, 23), start(14, 9), start(12, 22)]
  const gatherings = starts.map((starts_at, place) => ({ id: 9 - place, starts_at }))
  expect(timeline(gatherings as never, now).map(({ gathering, day }) => [gathering.id, day])).toEqual([
    [5, '今天'],
    [7, ''],
    [8, '明天'],
    [6, '3/14'],
    [9, ''],
  ])
})

function carousel(count: number) {
  const root = shallowRef(document.createElement('div'))
  root.value.setPointerCapture = () => {}
  const carried = page.run(() => useCarousel(root, count))
  const touch = (type: 'pointerdown' | 'pointerup', clientX: number, clientY: number, part = {}) =>
    (carried.listeners as Record<string, (event: object) => void>)[type]?.({
      pointerType: 'touch',
      isPrimary: true,
      pointerId: 1,
      target: root.value,
      currentTarget: root.value,
      clientX,
      clientY,
      ...part,
    })
  return { ...carried, touch, at: () => [carried.index.value, carried.direction.value] }
}

test('the spotlight turns by itself, unless somebody is at it', async () => {
  const { at, listeners } = carousel(3)
  await pass(8000)
  await pass(8000)
  expect(at()).toEqual([2, 1])
  await pass(8000)
  expect(at()).toEqual([0, -1])
  listeners.pointerenter!()
  await pass(20_000)
  expect(at()).toEqual([0, -1])
  const single = carousel(1)
  await pass(8000)
  expect([single.at(), single.listeners]).toEqual([[0, 1], {}])
})

test.each([
  ['60 px left and 30 down', -60, 30, {}, [1, 1]],
  ['60 px right', 60, 0, {}, [2, 1]],
  ['as much down as aside', -60, 45, {}, [0, 1]],
  ['50 px', -50, 0, {}, [0, 1]],
  ['from a button', -60, 0, { target: document.createElement('button') }, [0, 1]],
])('a swipe of %s', (_case, x, y, part, expected) => {
  const { at, touch } = carousel(3)
  touch('pointerdown', 100, 100, part)
  touch('pointerup', 100 + x, 100 + y)
  expect(at()).toEqual(expected)
})

test('a vertical wheel turns the slides, and scrolls the page past the last one', async () => {
  const { at, listeners } = carousel(2)
  async function turnsAtWheel(deltaX: number, deltaY: number, cancelable = true) {
    await pass(200)
    const event = Object.assign(new Event('wheel', { cancelable }), { deltaX, deltaY, deltaMode: 0 })
    Object.defineProperty(event, 'timeStamp', { value: Date.now() })
    ;(listeners as Record<string, (event: object) => void>).wheel!(event)
    return [at()[0], event.defaultPrevented]
  }
  // An event that can't be cancelled scrolls the page in any case, so it must not also turn the slides.
  expect(await turnsAtWheel(0, 100, false)).toEqual([0, false])
  expect(await turnsAtWheel(0, 100)).toEqual([1, true])
  expect(await turnsAtWheel(0, 100)).toEqual([1, false])
  expect(await turnsAtWheel(100, 0)).toEqual([0, true])
  expect(await turnsAtWheel(0, -100)).toEqual([0, false])
})

test('a second finger ends the swipe', () => {
  const { at, touch } = carousel(3)
  touch('pointerdown', 100, 100)
  touch('pointerdown', 150, 100, { pointerId: 2, isPrimary: false })
  touch('pointerup', 20, 100)
  expect(at()).toEqual([0, 1])
})
