import type { Event } from '@vostrala/api/records/events'
import { beforeEach, expect, test, vi } from 'vitest'
import { h, provide, ref } from 'vue'
import { refreshResources } from '../../core/data'
import { useWorkspace } from '../../core/workspace'
import { control, text } from '../../login/as-user.fixture'
import { pass, refusal, useTestPage } from '../../rooms/gate/rooms.fixture'
import { teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import { bindWindowVisibility } from '../../ui'
import { eventCoverClear } from './event-cover'
import EventsView from './EventsView.vue'

const listFeaturedEvents = vi.hoisted(() => vi.fn())
vi.mock('../../core/api/events', () => ({ listFeaturedEvents }))

const page = useTestPage()
const setWindowVisible = vi.fn()

const event = (id: number, part: Partial<Event> = {}) =>
  ({
    id,
    slug: `event-${id}`,
    title: `活动${id}`,
    game: '方块纪元',
    status: 'upcoming',
    starts_at: '2030-01-01',
    ends_at: '2030-01-02',
    cover_url: `https://img.test/${id}.webp`,
    capacity: 0,
    ...part,
  }) as Event

beforeEach(() => {
  page.router.addRoute({ name: 'event-detail', path: '/events/:slug', component: { render: () => null } })
  vi.stubGlobal('innerWidth', 500)
  vi.stubGlobal('vostrala', {
    window: {
      onVisibilityChange: (tell: (on: boolean) => void) => setWindowVisible.mockImplementation(tell),
    },
  })
  bindWindowVisibility()
  Object.assign(Element.prototype, {
    animate: () => ({ cancel() {} }),
    setPointerCapture() {},
    scrollIntoView() {},
  })
})

async function open(items = [event(1), event(2), event(3)], selected = 0) {
  listFeaturedEvents.mockResolvedValue({ items, registered: [], mine: [] })
  useWorkspace().selectedEvent = selected
  page.show(() => () => [h('div', { id: 'page-titlebar-content' }), h(EventsView)])
  await pass()
}

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
const shown = () => find('.event-detail h1').textContent

function drag(target: HTMLElement, x: number, y = 0, pointerType = 'touch') {
  const at = (clientX: number, clientY: number) => ({
    bubbles: true,
    isPrimary: true,
    pointerId: 1,
    pointerType,
    clientX,
    clientY,
  })
  target.dispatchEvent(new PointerEvent('pointerdown', at(200, 200)))
  target.dispatchEvent(new PointerEvent('pointerup', at(200 + x, 200 + y)))
  target.dispatchEvent(new MouseEvent('click', { ...at(200 + x, 200 + y), detail: 1 }))
}

test.each<[string, string, [number, number?, string?], string, boolean]>([
  ['to the left, past the last one', '.content', [-80], '活动1', false],
  ['to the right', '.content', [80], '活动2', false],
  ['rather down', '.content', [80, 60], '活动3', true],
  ['from a control', '.actions a', [-80], '活动3', false],
  ['with the mouse', '.content', [-80, 0, 'mouse'], '活动3', false],
])('a swipe %s', async (_case, target, move, title, hides) => {
  await open(undefined, 3)
  drag(find(target), ...move)
  await pass()
  expect(shown()).toBe(title)
  expect(eventCoverClear.value).toBe(hides)
})

test('a failure stays in sight while the server is asked by itself, and goes when the user asks', async () => {
  listFeaturedEvents.mockRejectedValue(refusal('busy', '稍后再来'))
  page.show(() => () => h(EventsView))
  await pass()
  expect(text()).toContain('稍后再来')
  listFeaturedEvents.mockReturnValue(new Promise(() => {}))
  void refreshResources(['events'])
  await pass(1000)
  expect(text()).toContain('稍后再来')
  control('重试').click()
  await pass()
  expect(text()).toContain('加载中…')
})

test('the next event comes by itself, unless somebody looks closer or nobody looks at all', async () => {
  await open()
  const article = find('.event-detail')
  const rests: [() => unknown, () => unknown][] = [
    [
      () => article.dispatchEvent(new PointerEvent('pointerenter')),
      () => article.dispatchEvent(new PointerEvent('pointerleave')),
    ],
    [
      () => find('.actions a').dispatchEvent(new FocusEvent('focusin', { bubbles: true })),
      () => find('.actions a').dispatchEvent(new FocusEvent('focusout', { bubbles: true })),
    ],
    [() => setWindowVisible(false), () => setWindowVisible(true)],
    [() => control('隐藏界面，查看完整头图').click(), () => control('显示界面').click()],
  ]
  for (const [stop, goOn] of rests) {
    const before = shown()
    await pass(7000)
    stop()
    await pass(20_000)
    expect(shown()).toBe(before)
    goOn()
    await pass(8000)
    expect(shown()).not.toBe(before)
  }
})

test('an event slides in when it is turned to, not when it is fetched anew', async () => {
  const animate = vi.spyOn(Element.prototype, 'animate')
  await open()
  animate.mockClear()
  listFeaturedEvents.mockResolvedValue({
    items: [event(1, { title: '改名了' }), event(2)],
    registered: [],
    mine: [],
  })
  await refreshResources(['events'])
  await pass()
  expect([shown(), animate.mock.calls.length]).toEqual(['改名了', 0])
  drag(find('.content'), -80)
  await pass()
  expect(animate).toHaveBeenCalledOnce()
})

test('a hidden interface comes back by Escape, if that is not meant for something else, and with the next page', async () => {
  await open()
  const escape = (handled: boolean) => {
    const key = new KeyboardEvent('keydown', { key: 'Escape', cancelable: true })
    if (handled) key.preventDefault()
    window.dispatchEvent(key)
  }
  control('隐藏界面，查看完整头图').click()
  escape(true)
  await pass()
  expect([eventCoverClear.value, text().includes('导出海报')]).toEqual([true, true])
  escape(false)
  await pass()
  expect([eventCoverClear.value, text().includes('导出海报')]).toEqual([false, false])

  control('隐藏界面，查看完整头图').click()
  await pass()
  expect(eventCoverClear.value).toBe(true)
  page.close()
  expect(eventCoverClear.value).toBe(false)
})

test('a choice that is featured no more gives way to the first event, which alone needs no list', async () => {
  await open([event(4, { cover_url: '', title: '独苗', status: 'ongoing', enroll_ends_at: '2020-01-01' })], 3)
  expect([shown(), find('.event-rail'), find('.event-dots')]).toEqual(['独苗', null, null])
  expect(find('.actions').textContent).toContain('查看活动详情')
  control('隐藏界面，查看完整头图').click()
  await pass()
  expect(text()).not.toContain('导出海报')
})

test.each([
  [1, 0],
  [10, 4],
  [20, 8],
])('of twenty events there are nine dots around the shown one: %i is number %i', async (selected, at) => {
  await open(
    Array.from({ length: 20 }, (_, index) => event(index + 1)),
    selected,
  )
  const dots = [...document.querySelectorAll('.event-dots button')]
  expect(dots).toHaveLength(9)
  expect(dots.findIndex((dot) => dot.hasAttribute('aria-current'))).toBe(at)
})

test('without events the page says so', async () => {
  await open([])
  expect(text()).toContain('暂无活动')
})

test('a tour shows its own event and gets from there to its page, but the poster stays covered', async () => {
  const { fields, actions } = teachingModelSchemas.EventsView
  const model = () => ({
    ...Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, ref(value)])),
    ...Object.fromEntries(actions.map((name) => [name, () => expect.unreachable(`${name} called`)])),
    selectedEvent: ref(event(-20, { title: '周末一起建个小镇', ends_at: '2020-01-01' })),
    events: ref([event(-20)]),
    eventTierText: {},
    statusText: () => '报名中',
    dateRange: () => '11.07',
    session: { id: -1 },
  })
  const person = () => ({ id: -1, nickname: '我', avatar_url: '' })
  const scope = { id: 'tour', presentation: { overview: ref(true) }, person, model }
  page.show(() => {
    provide(teachingScopeKey, scope as unknown as TeachingScope)
    return () => [h('div', { id: 'teaching-titlebar-tour' }), h(EventsView)]
  })
  await pass()
  find('.event-detail h1').click()
  expect([shown(), eventCoverClear.value]).toEqual(['周末一起建个小镇', false])
  find('.event-detail .actions a').click()
  await pass()
  expect(page.router.currentRoute.value.path).toBe('/events/event--20')
  expect(text()).toContain('立即报名')
})
