/*
 * Tests the people components against the real stores, which are filled before each test with two
 * players, a remark for player 2 and two clubs. `show` mounts a component and `read` reduces it to
 * its text or initial, so many cases are tables of props and expected text. The lookup for unknown
 * players is a mock, which lets tests see who was asked for. The rest covers pictures that fail,
 * tooltips, icons and ink colours.
 */
import type { Friend } from '@vostrala/api/records/social'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, type Component, type Directive } from 'vue'
import { installDataLayer, resetAccountData } from '../core/data'
import { registerPeopleLookup, useClubs, usePeople } from '../core/directories'
import { teachingScopeKey } from '../teaching'
import { ClubAvatar, MedalBadge, PlayerAvatar, PlayerMedals, PlayerName } from '.'
import { cachedFriends } from './cached-friends'
import { lightInk } from './medal-ink'

installDataLayer(createApp({ render: () => null }))
enableAutoUnmount(afterEach)
const lookup = vi.fn(async (_ids: number[]) => {})
registerPeopleLookup(lookup)

/**
 * A directive given as a function runs on mount and on update, so `data-tip` follows the current
 * tooltip.
 */
const tooltip: Directive<HTMLElement, string> = (element, { value }) => (element.dataset.tip = value)
const show = (component: Component, props: object, provide = {}) =>
  mount(() => h('div', h(component, props)), { global: { directives: { tooltip }, provide } })
/** Returns the text that a component shows. An avatar has its initial in an attribute. */
function read(...shown: Parameters<typeof show>) {
  const view = show(...shown)
  return view.findAll<HTMLElement>('[data-initial]')[0]?.element.dataset.initial ?? view.text()
}

const medal = (name: string) => ({ id: 0, name, icon_url: '', rarity: '', color: '' })
const slot = (main: string, ...honor: string[]) => ({ medal: medal(main), honor: honor.map(medal) })

beforeEach(() => {
  // Comes first, because a reset empties the friends cache that is filled below.
  resetAccountData()
  lookup.mockClear()
  usePeople().upsertMany([
    {
      id: 1,
      nickname: ' 🦊狐狸',
      medals: { b: slot('乙', '元老'), '': slot('通用'), a: slot('甲', '元老') },
    },
    { id: 2, nickname: '橘子' },
  ])
  cachedFriends.value = [{ user_id: 2, remark: '阿橘' } as Friend]
  useClubs().upsertMany([
    { id: 1, slug: 'club-1', name: ' 🎮周末档' },
    { id: 2, slug: 'club-2', name: '  ' },
  ])
})

const components = { ClubAvatar, MedalBadge, PlayerAvatar, PlayerMedals, PlayerName }
// Player 2 shows the remark 阿橘 instead of the nickname 橘子. Initials skip the leading space and
// keep an emoji whole. With all games, 甲 comes before 乙 although game b is stored first, and 元老,
// worn in both games, shows once.
test.each<[keyof typeof components, object, string]>([
  ['PlayerName', { id: 2 }, '阿橘'],
  ['PlayerName', { id: 1, initial: true }, '🦊'],
  ['PlayerName', { id: 9, fallback: '房主' }, '房主'],
  ['PlayerName', { initial: true }, '玩家'],
  ['PlayerAvatar', { id: 2 }, '阿'],
  ['PlayerAvatar', { id: 9 }, '玩'],
  ['ClubAvatar', { id: 1 }, '🎮'],
  ['ClubAvatar', { id: 2 }, 'C'],
  ['ClubAvatar', { id: 9, label: '野火' }, 'C'],
  ['PlayerMedals', { id: 1, game: 'a', emptyLabel: '暂无头衔' }, '甲元老'],
  ['PlayerMedals', { id: 1, game: 'other' }, '通用'],
  ['PlayerMedals', { id: 1, allGames: true }, '通用甲元老乙'],
  ['PlayerMedals', { id: 9, emptyLabel: '暂无头衔' }, '暂无头衔'],
])('%s with %j shows %s', (name, props, text) => {
  expect(read(components[name], props)).toBe(text)
})

test('names and avatars have their players looked up together; titles ask for nobody', async () => {
  show(PlayerName, { id: 7 })
  show(PlayerAvatar, { id: 8 })
  show(PlayerMedals, { id: 9 })
  await flushPromises()
  // One call with both ids shows that the lookups were joined, and 9 is absent because titles ask
  // for nobody.
  expect(lookup.mock.calls).toEqual([[[7, 8]]])
})

test('inside a tour only its demo data shows, and nobody is looked up', async () => {
  const scope = {
    person: (id: number) => (id === -1 ? { nickname: '小鹿', avatar_url: '' } : undefined),
    club: (id: number) => (id === -1 ? { name: '演示', avatar_url: '' } : undefined),
  }
  const texts = (id: number) =>
    [PlayerName, PlayerAvatar, ClubAvatar, PlayerMedals].map((component) =>
      read(component, { id }, { [teachingScopeKey]: scope }),
    )
  expect(texts(-1)).toEqual(['小鹿', '小', '演', ''])
  // Player 1 and club 1 are in the stores, yet the generic texts appear: the scope replaces the
  // stores and doesn't add to them.
  expect(texts(1)).toEqual(['玩家', '玩', 'C', ''])
  await flushPromises()
  expect(lookup).not.toHaveBeenCalled()
})

test.each([
  ['player', PlayerAvatar, (avatar_url: string) => usePeople().upsert({ id: 1, avatar_url })],
  [
    'club',
    ClubAvatar,
    (avatar_url: string) => useClubs().upsertMany([{ id: 1, slug: 'club-1', name: '野火', avatar_url }]),
  ],
])(
  "a %s's picture shows once it is known; one that failed is not tried again",
  async (_kind, component, learn) => {
    const avatar = show(component, { id: 1 })
    for (const address of ['/one.png', '/two.png']) {
      learn(address)
      await flushPromises()
      // `get` throws if no image has this address, so this also checks that the picture was shown
      // before it fails.
      await avatar.get(`img[src="${address}"]`).trigger('error')
    }
    // The first address returns after another one has failed too, so the avatar must remember more
    // than its last failure.
    learn('/one.png')
    await flushPromises()
    expect(avatar.find('img').exists()).toBe(false)
    // A newly mounted avatar tries the address again, so failures are remembered per mounted
    // component.
    expect(show(component, { id: 1 }).find('img').exists()).toBe(true)
  },
)

test('a title speaks of points on hover and keeps its name; without a name there is none', () => {
  const badge = show(MedalBadge, { name: '经验徽章', title: '+120经验' }).get('.medal-badge')
  // The tooltip turns experience into points, 120 / 60 = 2, while the badge's own text stays as it
  // is.
  expect([badge.text(), badge.attributes('data-tip')]).toEqual(['经验徽章', '2 积分'])
  expect(show(MedalBadge, { name: '' }).find('span').exists()).toBe(false)

  const worn = show(PlayerMedals, { id: 1, game: 'a', normalTitle: '甲 · 3 积分' }).findAll('.medal-badge')
  // `normalTitle` goes to the main title only. The honor's tooltip is its own name.
  expect(worn.map((one) => one.attributes('data-tip'))).toEqual(['甲 · 3 积分', '元老'])
})

test('of all games, the first title that has a name is the main one', () => {
  usePeople().upsert({ id: 3, medals: { '': slot('', '元老') } })
  const worn = show(PlayerMedals, { id: 3, allGames: true, normalTitle: '3 积分' }).findAll('.medal-badge')
  expect(worn.map((one) => one.attributes('data-tip'))).toEqual(['3 积分'])
})

// In these cases the ending of the path decides, in upper or lower case. A `.webp` in the query
// leaves a PNG a plain icon.
test.each([
  ['/star.png', '', ['icon']],
  ['/star.WEBP?v=1', '#ffd700', ['icon', 'enlarged']],
  ['/star.png?as=.webp', '', ['icon']],
  ['/star.webp', '#BBDEFB', ['icon', 'stencil']],
])(
  'the icon %s in the colour "%s" is drawn as %j, and as a dot when it fails',
  async (iconUrl, color, look) => {
    const badge = show(MedalBadge, { name: '常客', iconUrl, color })
    expect(badge.get('.icon').classes()).toEqual(look)
    await badge.get('img').trigger('error')
    // Searching for both classes proves that the dot replaces the icon and doesn't join it.
    expect(badge.findAll('.icon, .dot').map((one) => one.classes())).toEqual([['dot']])
  },
)

// White takes ten rounds of 0.92: 255, 235, 216 and so on down to 121 and 111, which is 6f.
// #1f6feb has enough contrast from the start, so it comes back unchanged.
test.each([
  ['#FFFFFF', '#6f6f6f'],
  ['#ffd700', '#846f00'],
  ['#a879f0', '#845ebb'],
  ['#1f6feb', '#1f6feb'],
  ['#fff', undefined],
  ['#gggggg', undefined],
])('the light ink of %s is %s', (color, ink) => {
  expect(lightInk(color)).toBe(ink)
})
