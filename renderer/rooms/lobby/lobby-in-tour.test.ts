/*
 * Runs the lobby view inside a teaching scope, where invented rooms and refs replace the real
 * models. The view gets its models from the scope's `model` function, which is strict about what
 * it hands out. The test then filters by game and by keyword through the page's own controls, and
 * checks that the refs and the rooms follow and that `fetch` stays untouched.
 */
import { expect, test, vi } from 'vitest'
import { computed, h, provide, ref } from 'vue'
import { formatMonthDayTime } from '../../core/format'
import { text } from '../../login/as-user.fixture'
import { points } from '../../people'
import { teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import { pass, useTestPage } from '../gate/rooms.fixture'
import LobbyView from './LobbyView.vue'

const page = useTestPage()

/** No more fields than a tour's rooms have. */
const rooms = ['今晚一起建个小镇', '周末生存，从零开始'].map((title, place) => ({
  id: -78 - place,
  title,
  game: 'town',
  club_id: null,
  host_user_id: -2,
  created_at: '2026-01-01T00:00:00Z',
  player_count: 3,
  max_players: 8,
  tags: [],
  total_exp: 2160,
}))
/**
 * These two live outside `demo`, so that the rooms can be filtered by the keyword and the test can
 * read what the controls wrote.
 */
const keyword = ref('')
const game = ref('all')

/**
 * Both views get the same members from here.
 */
const shared = { activeRoom: ref(null), features: {}, gameName: () => '小镇', points }
const demo = {
  LobbyView: {
    keyword,
    game,
    games: ref([{ code: 'town', name: '小镇', logo_url: 'data:,' }]),
    sort: ref('points'),
    filtered: computed(() => rooms.filter(({ title }) => title.includes(keyword.value))),
    stats: ref({ total_players: 5, total_rooms: 2, games: { town: { players: 5, rooms: 2 } } }),
  },
  RoomList: {
    roomVisual: () => ({}),
    gameLogo: () => '',
    joinable: () => true,
    createdAgo: () => '刚刚',
    dateTime: formatMonthDayTime,
  },
}

/** As strict as a tour's: an action that it doesn't supply throws, and so does reading a name that it lacks. */
function model(view: keyof typeof demo) {
  const { fields, actions } = teachingModelSchemas[view]
  const members = {
    ...Object.fromEntries(Object.entries(structuredClone(fields)).map(([name, value]) => [name, ref(value)])),
    ...Object.fromEntries(actions.map((name) => [name, () => expect.unreachable(`${view}.${name} called`)])),
    ...shared,
    ...demo[view],
  }
  return new Proxy(members, {
    get(target, name) {
      // Vue itself probes objects for symbols and for names with two leading underscores, so those
      // must pass.
      if (typeof name === 'string' && !name.startsWith('__') && !(name in target))
        expect.unreachable(`${view}.${name} read`)
      return Reflect.get(target, name)
    },
  })
}

test('a tour shows and operates the lobby on its own data, without a request', async () => {
  // The spy is set before the view is mounted, so requests made during setup count too.
  const fetched = vi.spyOn(globalThis, 'fetch')
  const person = (id: number) => ({ id, nickname: '小橘', avatar_url: '' })
  const scope = { id: 'tour', presentation: { overview: ref(true) }, person, model }
  page.show(() => {
    provide(teachingScopeKey, scope as unknown as TeachingScope)
    return () => [h('div', { id: 'teaching-titlebar-tour' }), h(LobbyView)]
  })
  await pass()
  const find = <Found extends HTMLElement>(target: string) => document.querySelector<Found>(target)!
  expect(find('[data-guide-action="create-room"]')).not.toBeNull()
  expect(text()).toContain('小橘')
  // A field that the view uses but the demo's rooms lack would show up as one of these words.
  expect(text()).not.toMatch(/undefined|NaN/)

  const select = find('.filters button[aria-label="按游戏筛选"]')
  select.click()
  await pass()
  // The options are found through the id that the button names, wherever in the document they are
  // rendered.
  const options = document.getElementById(select.getAttribute('aria-controls')!)!
  const listed = [...options.querySelectorAll<HTMLElement>('[role="option"]')]
  listed.find((option) => option.textContent.trim() === '小镇')!.click()

  const search = find<HTMLInputElement>('.filters input[type="search"]')
  search.value = '小镇'
  // Setting `value` from a script fires no event, so the input event is sent by hand.
  search.dispatchEvent(new Event('input', { bubbles: true }))
  // A full second gives delayed work, such as a debounced lookup, time to send a request that the
  // last check would catch.
  await pass(1000)
  // Both rooms belong to the game, but only the first title contains 小镇.
  expect([game.value, document.querySelectorAll('.rooms > .room').length]).toEqual(['town', 1])
  expect(fetched).not.toHaveBeenCalled()
})
