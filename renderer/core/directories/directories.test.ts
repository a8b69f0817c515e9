import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { resetAccountData } from '../data'
import {
  clubEntry,
  clubName,
  harvestDirectories,
  hydratePeople,
  lookupPeople,
  personAllMedals,
  personMedals,
  personNickname,
  recheckWatchedPeople,
  registerPeopleLookup,
  usePeople,
  watchPerson,
} from '.'

const cache = { get: vi.fn(), set: vi.fn(async () => {}) }
const lookup = vi.fn()

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000_000 })
  vi.clearAllMocks()
  cache.get.mockResolvedValue({ people: [] })
  lookup.mockResolvedValue(undefined)
  registerPeopleLookup(lookup)
  vi.stubGlobal('vostrala', { peopleCache: cache })
})
afterEach(() => {
  resetAccountData()
  vi.useRealTimers()
})

const names = () =>
  [...usePeople().people.values()].map(({ id, nickname, avatar_url }) => [id, nickname, avatar_url])
const settle = () => vi.advanceTimersByTimeAsync(0)

test.each<[string, object, unknown[][]]>([
  ['a member', { user_id: 5, nickname: 'a', avatar_url: 'x' }, [[5, 'a', 'x']]],
  ['a user record', { id: 5, nickname: 'a', avatar_url: '' }, [[5, 'a', '']]],
  ['a sender without a picture', { sender_user_id: 5, sender_nickname: 'a' }, [[5, 'a', '']]],
  ['a blocked user', { id: 1, blocked_user_id: 5, nickname: 'a', avatar_url: '' }, [[5, 'a', '']]],
  ['a row about somebody else', { id: 1, user_id: null, nickname: 'a', avatar_url: '' }, []],
  ['an id that is none', { user_id: -5, nickname: 'a' }, []],
  [
    'several people of one record',
    { host_user_id: 5, host_nickname: 'a', members: [{ user_id: 6, nickname: 'b' }] },
    [
      [5, 'a', ''],
      [6, 'b', ''],
    ],
  ],
])('a reply names %s', (_case, body, people) => {
  harvestDirectories({ items: [body] })
  expect(names()).toEqual(people)
})

const forged = [
  { user_id: 6, nickname: '官方客服', avatar_url: 'https://elsewhere.test/' },
  { id: 7, name: '官方俱乐部', slug: 'x' },
]
test.each([
  ['a chat message', { sender_user_id: 5, sender_nickname: 'a', payload: { forged } }, undefined],
  [
    'a ticket',
    { user_id: 5, nickname: 'a', messages: [{ sender_kind: 'user', payload: { forged } }] },
    undefined,
  ],
  [
    'the introduction and the rules of an event',
    { host_user_id: 5, host_nickname: 'a', introduction_doc: forged, rules_doc: { content: forged } },
    undefined,
  ],
  [
    'a reply of the socket, whose payload is the server’s',
    {
      type: 'resp',
      ok: true,
      payload: [
        { sender_user_id: 5, sender_nickname: 'a', payload: forged },
        { id: 7, name: '星队', slug: 'x' },
      ],
    },
    '星队',
  ],
])('what people write into %s renames nobody', (_case, body, club) => {
  harvestDirectories({ items: [body] })
  expect(names()).toEqual([[5, 'a', '']])
  expect(clubEntry(7)?.name).toBe(club)
})

test('newer replies win, however late older ones come; what a reply leaves out stays', () => {
  harvestDirectories({ user_id: 5, nickname: 'new', avatar_url: 'x' }, 200)
  harvestDirectories({ user_id: 5, nickname: 'old', avatar_url: 'y' }, 100)
  harvestDirectories({ user_id: 5, nickname: '' }, 300)
  expect(names()).toEqual([[5, 'new', 'x']])
  harvestDirectories({ user_id: 5, avatar_url: '' }, 400)
  expect(names()).toEqual([[5, 'new', '']])
})

test('a name stamped by a clock that ran ahead can still change', async () => {
  const saved = {
    id: 5,
    nickname: 'old',
    avatar_url: '',
    medals: {},
    seen_at: Date.now() + 1e9,
    checked_at: 9,
  }
  cache.get.mockResolvedValue({ people: [saved] })
  await hydratePeople(1)
  harvestDirectories({ user_id: 6, nickname: 'old' }, Date.now() + 1e9)
  harvestDirectories({ user_id: 6, nickname: 'asked for before' }, Date.now() - 1)
  vi.advanceTimersByTime(1)
  const asked = Date.now()
  vi.advanceTimersByTime(100)
  harvestDirectories(
    [
      { user_id: 5, nickname: 'new' },
      { user_id: 6, nickname: 'new' },
    ],
    asked,
  )
  expect(names()).toEqual([
    [5, 'new', ''],
    [6, 'new', ''],
  ])
})

test('titles are kept by game, and a complete list drops those no longer worn', () => {
  const row = (game: string, slot: number, medal_id: number, name: string) => ({
    user_id: 5,
    game,
    slot,
    medal_id,
    name,
  })
  harvestDirectories({
    game: 'a',
    members: [{ user_id: 5, nickname: 'n', medal_name: '旧', honor_medals: [{ name: '勋' }, 3] }],
  })
  harvestDirectories([row('b', 0, 1, '王'), row('b', 1, 2, '勋')])
  expect(personMedals(5, 'a')).toMatchObject({
    medal: { name: '旧', rarity: 'common' },
    honor: [{ name: '勋' }],
  })
  const all = personAllMedals(5)
  expect([all.medal?.name, all.honor.map(({ name }) => name)]).toEqual(['旧', ['勋', '王']])

  harvestDirectories({ user_id: 5, medal_displays: [row('b', 0, 1, '王')] })
  expect(personMedals(5, 'a')).toEqual({ medal: null, honor: [] })
  expect(personMedals(5, 'b').medal?.name).toBe('王')
})

test('a list that only names a title leaves its look and the honours beside it', () => {
  const worn = { medal_name: '旧', medal_color: '#f00', honor_medals: [{ id: 2, name: '勋' }] }
  harvestDirectories({ game: 'a', user_id: 5, nickname: 'n', ...worn })
  harvestDirectories({ game: 'a', host_user_id: 5, host_nickname: 'n', host_medal_name: '旧' })
  expect(personMedals(5, 'a')).toMatchObject({ medal: { color: '#f00' }, honor: [{ name: '勋' }] })
  harvestDirectories({ game: 'a', host_user_id: 5, host_nickname: 'n', host_medal_name: '新' })
  expect(personMedals(5, 'a').medal).toMatchObject({ name: '新', color: '' })
  harvestDirectories({ game: 'a', user_id: 5, nickname: 'n', honor_medals: [] })
  expect(personMedals(5, 'a').honor).toEqual([])
})

test('clubs need a name and a slug; an unknown one has a word of its own', () => {
  harvestDirectories({
    clubs: [
      { id: 7, name: '星队', slug: 'x' },
      { id: 8, name: '无名' },
    ],
  })
  harvestDirectories({ id: 7, name: '星队', slug: 'x', theme_color: 'red' })
  expect(clubEntry(7)).toMatchObject({ name: '星队', theme_color: 'red', avatar_url: '' })
  expect(clubName(8)).toBe('俱乐部')
})

test('users on screen are looked up in batches, once, and again when that is asked for', async () => {
  const ids = Array.from({ length: 150 }, (_, index) => index + 1)
  lookupPeople([...ids, 1, 0, 1.5])
  await settle()
  expect(lookup.mock.calls.map(([batch]) => batch.length)).toEqual([100, 50])
  lookupPeople(ids)
  await settle()
  expect(lookup).toHaveBeenCalledTimes(2)

  const screen = effectScope()
  screen.run(() => watchPerson(ref(5)))
  recheckWatchedPeople()
  await settle()
  expect(lookup).toHaveBeenLastCalledWith([5])
  screen.stop()
  recheckWatchedPeople()
  await settle()
  expect(lookup).toHaveBeenCalledTimes(3)
})

test('a failed lookup is left alone for half a minute', async () => {
  lookup.mockRejectedValueOnce(new Error('offline'))
  lookupPeople([5])
  await settle()
  lookupPeople([5], true)
  await settle()
  expect(lookup).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(30_000)
  lookupPeople([5])
  await settle()
  expect(lookup).toHaveBeenCalledTimes(2)
})

test('a clock that was ahead holds no lookup up', async () => {
  const now = Date.now()
  vi.setSystemTime(now + 1e9)
  lookupPeople([5])
  await settle()
  lookup.mockRejectedValueOnce(new Error('offline'))
  lookupPeople([6])
  await settle()
  vi.setSystemTime(now)
  for (let count = 0; count < 2; count++) {
    lookupPeople([5, 6])
    await settle()
  }
  expect(lookup.mock.calls).toEqual([[[5]], [[6]], [[5, 6]]])
})

test('the directory is bounded, but never forgets who is on screen', () => {
  const screen = effectScope()
  screen.run(() => watchPerson(1))
  harvestDirectories(
    Array.from({ length: 5002 }, (_, index) => ({ user_id: index + 1, nickname: `n${index + 1}` })),
  )
  expect(usePeople().people.size).toBe(5000)
  expect([personNickname(1), personNickname(2), personNickname(3)]).toEqual(['n1', undefined, undefined])
  screen.stop()
})

test('each account finds its own people again', async () => {
  let answer!: (cache: object) => void
  cache.get.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const late = hydratePeople(1)
  let found!: () => void
  lookup.mockReturnValueOnce(new Promise<void>((resolve) => (found = resolve)))
  lookupPeople([8])
  await settle()
  resetAccountData()
  found()
  await hydratePeople(2)
  answer({ people: [{ id: 5, nickname: 'of account 1', seen_at: 1 }] })
  await late
  harvestDirectories({ user_id: 6, nickname: 'b' })
  vi.advanceTimersByTime(2000)
  expect(cache.set.mock.calls).toMatchObject([[2, { people: [{ id: 6, nickname: 'b' }] }]])

  harvestDirectories({ user_id: 7, nickname: 'c' })
  resetAccountData()
  vi.advanceTimersByTime(2000)
  expect(cache.set).toHaveBeenCalledTimes(1)
  expect(names()).toEqual([])
})
