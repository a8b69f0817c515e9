import { ApiError } from '@vostrala/api/error'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createApp, effectScope, h, ref, type App } from 'vue'
import { ConnectionError, NoAnswerError } from '../request'
import {
  applyClubOnlineCounts,
  createResources,
  installDataLayer,
  notifyResourceChange,
  onResourceChange,
  queryCache,
  refetchResources,
  refreshLobbyRooms,
  refreshResources,
  resetAccountData,
  resource,
  useAccount,
  useFeedback,
  useLatest,
  type Resource,
  type ResourceName,
} from '.'
import type { ResourceParam } from './resource-names'

const apps: App[] = []

type Query<T> = (context: { signal: AbortSignal; params: readonly ResourceParam[] }) => Promise<T>

/** Creates the page's functions for a single resource, which `query` answers. */
const resourcesOf = <T>(name: ResourceName, query: Query<T>) =>
  createResources({
    [name]: resource((params: readonly ResourceParam[], signal) => query({ signal, params })),
  } as { friends: ReturnType<typeof resource<T, null, readonly ResourceParam[]>> })

function signIn(id: number) {
  useAccount().currentUser = { id } as never
}

/** Shows a resource on screen. Setting `shown` to 0 removes the view, any other number replaces it with a new one. */
function show<T>(
  query: Query<T>,
  { name = 'clubs' as ResourceName, params = () => [] as (string | number)[], options = {} } = {},
) {
  const shown = ref(1)
  const view = { shown } as { shown: typeof shown; current: Resource<T, null> }
  const Screen = {
    setup() {
      view.current = resourcesOf(name, query).useResource(name as 'friends', params, options)
      return () => h('p')
    },
  }
  const app = createApp({ render: () => (shown.value ? h(Screen, { key: shown.value }) : null) })
  installDataLayer(app)
  app.mount(document.createElement('div'))
  apps.push(app)
  return view
}

/** The test answers each call through `answers`. A `deaf` query answers even after its signal was aborted. */
function slowQuery<T>({ deaf = false } = {}) {
  const answers: ((answer: T) => void)[] = []
  const query = vi.fn(
    ({ signal }: { signal: AbortSignal }) =>
      new Promise<T>((resolve, reject) => {
        answers.push(resolve)
        if (!deaf) signal.addEventListener('abort', () => reject(signal.reason))
      }),
  )
  return { answers, query }
}

const settle = () => vi.advanceTimersByTimeAsync(0)

beforeEach(() => {
  vi.useFakeTimers()
  signIn(1)
})
afterEach(() => {
  for (const app of apps.splice(0)) app.unmount()
  resetAccountData()
  vi.useRealTimers()
})

test.each([
  ['a refused request', new ApiError(400), 1],
  ['a refusal without a word', new ApiError(400, { error: { message: '' } }), 1],
  ['a broken network', new ConnectionError('cut'), 4],
  ['a server in trouble', new ApiError(503), 4],
  ['a silent server', new NoAnswerError(), 1],
])('%s: %o, so the request is sent %i times', async (_case, error, times) => {
  const query = vi.fn().mockRejectedValue(error)
  const view = show(query)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(query).toHaveBeenCalledTimes(times)
  expect(view.current.errorText.value).toBe(error.message || '加载失败')
  expect(view.current.loading.value).toBe(false)
})

test('two views share an entry, and a refresh after one has moved on keeps them apart', async () => {
  const ids = [ref(1), ref(1)]
  const [staying, leaving] = ids.map((id) =>
    show(async ({ params: [asked] }) => `club ${asked}`, { params: () => [id.value] }),
  )
  await settle()
  ids[1]!.value = 2
  await settle()
  await refreshResources(['clubs'])
  expect([staying, leaving].map((view) => view!.current.data.value)).toEqual(['club 1', 'club 2'])
})

test('a view that wants nothing for now keeps no refresh from another that shows the same', async () => {
  const query = vi.fn().mockResolvedValue('answer')
  show(query)
  const closed = show(query, { options: { enabled: false } })
  await settle()
  await refreshResources(['clubs'])
  expect(query).toHaveBeenCalledTimes(2)
  closed.shown.value = 0
  await settle()
  await refreshResources(['clubs'])
  expect(query).toHaveBeenCalledTimes(3)
})

test('the server decides when it is asked again', async () => {
  const query = vi
    .fn()
    .mockRejectedValueOnce(new ApiError(429, {}, '20'))
    .mockResolvedValue('answer')
  const view = show(query)
  await vi.advanceTimersByTimeAsync(19_900)
  expect(query).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(200)
  expect(view.current.data.value).toBe('answer')
})

test('a view that comes back while its load is retried loads again', async () => {
  const query = vi.fn().mockRejectedValueOnce(new TypeError('Failed to fetch')).mockResolvedValue('answer')
  const view = show(query)
  await settle()
  view.shown.value = 0
  await vi.advanceTimersByTimeAsync(3000)
  view.shown.value = 1
  await settle()
  expect(view.current.data.value).toBe('answer')
})

test('a view that is opened again asks anew, although a second try still hangs', async () => {
  const query = vi
    .fn()
    .mockRejectedValueOnce(new NoAnswerError())
    .mockReturnValueOnce(new Promise(() => {}))
  const view = show(query.mockResolvedValue('answer'))
  await settle()
  void view.current.refetch()
  view.shown.value = 0
  await settle()
  view.shown.value = 1
  await settle()
  expect(view.current.data.value).toBe('answer')
})

test('a view that replaces another during its first load gets an answer', async () => {
  const { answers, query } = slowQuery<string>()
  const view = show(query)
  await settle()
  view.shown.value = 2
  await settle()
  answers.at(-1)!('answer')
  await settle()
  expect(view.current.data.value).toBe('answer')
})

test('refetching goes on when a view comes back to fresh data', async () => {
  const query = vi.fn().mockResolvedValue('answer')
  const view = show(query, { options: { autoRefetch: 10_000 } })
  await settle()
  view.shown.value = 0
  await vi.advanceTimersByTimeAsync(12_000)
  view.shown.value = 1
  await vi.advanceTimersByTimeAsync(30_500)
  expect(query).toHaveBeenCalledTimes(4)
})

test('the previous page stays on screen until the next one is there, but never over an account switch', async () => {
  const { answers, query } = slowQuery<string>()
  const page = ref(1)
  const view = show(query, { name: 'rooms', params: () => [page.value] })
  answers[0]!('first page')
  await settle()
  query.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  page.value = 2
  await settle()
  expect([view.current.data.value, view.current.loading.value]).toEqual(['first page', true])
  resetAccountData()
  signIn(2)
  await settle()
  expect(view.current.data.value).toBe(null)
})

test('a late answer of the old account reaches nobody', async () => {
  const { answers, query } = slowQuery<string>({ deaf: true })
  const view = show(query)
  resetAccountData()
  signIn(2)
  await settle()
  answers[0]!('data of account 1')
  await settle()
  expect(view.current.data.value).toBe(null)
  answers[1]!('data of account 2')
  await settle()
  expect(view.current.data.value).toBe('data of account 2')
})

test.each([
  ['a club that is gone', new ApiError(404), null, ''],
  [
    'a server in trouble',
    new ApiError(500, { error: { message: '稍后再试' } }),
    'old',
    '刷新失败，已保留上次内容：稍后再试',
  ],
])('a failed refresh because of %s', async (_case, error, shown, message) => {
  const view = show(vi.fn().mockResolvedValueOnce('old').mockRejectedValue(error))
  await settle()
  void refreshResources(['clubs'])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(view.current.data.value).toBe(shown)
  expect(useFeedback().message).toBe(message)
})

test('a failed refresh of what nobody sees is no news', async () => {
  const query = vi.fn().mockResolvedValue('old')
  show(query, { options: { quiet: true } })
  const seen = show(query)
  await settle()
  query.mockRejectedValue(new ApiError(400))
  await refreshResources(['clubs'])
  expect(useFeedback().message).not.toBe('')
  seen.shown.value = 0
  await settle()
  expect(useFeedback().message).toBe('')
  await refreshResources(['clubs'])
  expect(useFeedback().message).toBe('')
})

test('a failed refresh is told until it is read, works, or nobody looks at the old data any more', async () => {
  const query = vi.fn().mockResolvedValue('old')
  const view = show(query)
  const failAgain = async () => {
    query.mockRejectedValue(new ApiError(500))
    void refreshResources(['clubs'])
    await vi.advanceTimersByTimeAsync(60_000)
    return Boolean(useFeedback().message)
  }
  await settle()
  expect(await failAgain()).toBe(true)
  useFeedback().clear()
  // The user has already read about this outage, so it isn't reported again.
  expect(await failAgain()).toBe(false)

  query.mockResolvedValue('new')
  void refreshResources(['clubs'])
  await settle()
  expect(await failAgain()).toBe(true)
  query.mockResolvedValue('new')
  await useFeedback().retry()
  expect(useFeedback().message).toBe('')

  expect(await failAgain()).toBe(true)
  view.shown.value = 0
  await settle()
  expect(useFeedback().message).toBe('')
})

test('a burst of invalidations costs two fetches, the last one after the last of them', async () => {
  const { answers, query } = slowQuery<number>()
  const view = show(query)
  answers[0]!(0)
  await settle()
  for (let time = 0; time < 5; time++) {
    void refreshResources(['clubs'])
    await settle()
  }
  answers[1]!(1)
  await settle()
  answers[2]!(2)
  await settle()
  expect(query).toHaveBeenCalledTimes(3)
  expect(view.current.data.value).toBe(2)
})

test('a change during a fetch is fetched after it', async () => {
  const { answers, query } = slowQuery<number>()
  const view = show(query)
  void refreshResources(['clubs'])
  await settle()
  expect(query).toHaveBeenCalledTimes(1)
  answers[0]!(0)
  await settle()
  answers[1]!(1)
  await settle()
  expect(view.current.data.value).toBe(1)
})

test('what the user asks for waits for no dead line, nor does what follows by itself', async () => {
  const { answers, query } = slowQuery<number>({ deaf: true })
  const view = show(query)
  void refreshResources(['clubs'])
  await settle()
  void refetchResources(['clubs'])
  await settle()
  answers[1]!(1)
  await settle()
  expect(view.current.data.value).toBe(1)

  void refreshResources(['clubs'])
  await settle()
  answers[2]!(2)
  await settle()
  expect(view.current.data.value).toBe(2)
})

test('a fetch that gives way to a newer one is no failure', async () => {
  const { answers, query } = slowQuery<number>()
  const view = show(query)
  answers[0]!(0)
  await settle()
  void view.current.refetch()
  void view.current.refetch()
  await settle()
  expect(useFeedback().message).toBe('')
})

test('a clock that is put back keeps no list from being refreshed', async () => {
  const query = vi.fn().mockResolvedValue('answer')
  show(query)
  await settle()
  await refreshResources(null, true)
  expect(query).toHaveBeenCalledTimes(1)
  vi.setSystemTime(Date.now() - 3_600_000)
  await refreshResources(null, true)
  expect(query).toHaveBeenCalledTimes(2)
})

test('what no view shows is only marked stale', async () => {
  const query = vi.fn().mockResolvedValue('answer')
  const view = show(query)
  await settle()
  view.shown.value = 0
  await settle()
  await refreshResources(null)
  expect(query).toHaveBeenCalledTimes(1)
  view.shown.value = 1
  await settle()
  expect(query).toHaveBeenCalledTimes(2)
})

test.each<[string, ResourceName, number, number]>([
  ['fresh data', 'clubs', 29_000, 1],
  ['stale data', 'clubs', 31_000, 2],
  ['what never changes', 'invite-room-code', 31_000, 1],
])('a refresh of what is stale meets %s', async (_case, name, age, fetches) => {
  const query = vi.fn().mockResolvedValue('answer')
  show(query, { name })
  await vi.advanceTimersByTimeAsync(age)
  await refreshResources(null, true)
  expect(query).toHaveBeenCalledTimes(fetches)
})

test('an account that goes leaves neither its data nor anybody who waits for it', async () => {
  const query = vi.fn().mockRejectedValue(new ApiError(429, {}, '3600'))
  show(query)
  await resourcesOf('friends', async () => 'of account 1').fetchResource('friends', [])
  await settle()
  const ended = vi.fn()
  void refreshResources(['clubs']).then(ended)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ended).not.toHaveBeenCalled()

  resetAccountData()
  await settle()
  expect(ended).toHaveBeenCalled()
  expect(query).toHaveBeenCalledOnce()
  expect(queryCache().getEntries({ predicate: ({ key }) => key[2] === 'friends' })).toEqual([])
})

test('the leaderboard is refreshed every five seconds at most', async () => {
  const query = vi.fn().mockResolvedValue('board')
  show(query, { name: 'leaderboard' })
  await settle()
  void refreshResources(['leaderboard'])
  await vi.advanceTimersByTimeAsync(1000)
  void refreshResources(['leaderboard'])
  await vi.advanceTimersByTimeAsync(3900)
  expect(query).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(200)
  expect(query).toHaveBeenCalledTimes(3)

  vi.setSystemTime(Date.now() - 3_600_000)
  void refreshResources(['leaderboard'])
  await vi.advanceTimersByTimeAsync(5000)
  expect(query).toHaveBeenCalledTimes(4)
})

test.each([
  [{ game: 'a' }, ['rooms all', 'rooms a', 'club-rooms 7', 'club-rooms 8']],
  [{ game: 'a', clubId: null }, ['rooms all', 'rooms a']],
  [{ game: 'a', clubId: 7 }, ['club-rooms 7']],
  [{}, ['rooms all', 'rooms a', 'rooms b', 'club-rooms 7', 'club-rooms 8']],
])('a lobby change %o refreshes %j', async (change, lists) => {
  const fetched = vi.fn()
  const list = (name: 'rooms' | 'club-rooms', param: string | number) =>
    show(async () => fetched(`${name} ${param}`), { name, params: () => [param] })
  for (const game of ['all', 'a', 'b']) list('rooms', game)
  for (const club of [7, 8]) list('club-rooms', club)
  await settle()
  fetched.mockClear()
  await refreshLobbyRooms([change], [])
  expect(fetched.mock.calls.flat()).toEqual(lists)
  await refreshLobbyRooms([change], ['rooms', 'club-rooms'])
  expect(fetched).toHaveBeenCalledTimes(lists.length)
})

test('online counts pushed during a fetch show in its answer, which stays as old as it was', async () => {
  const { answers, query } = slowQuery<object[]>()
  const view = show(query)
  applyClubOnlineCounts(new Map([[7, 3]]))
  applyClubOnlineCounts(new Map([[7, 4]]))
  answers[0]!([
    { id: 7, online_count: 0 },
    { id: 8, online_count: 1 },
  ])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(view.current.data.value).toEqual([
    { id: 7, online_count: 4 },
    { id: 8, online_count: 1 },
  ])
  applyClubOnlineCounts(new Map([[8, 2]]))
  await vi.advanceTimersByTimeAsync(11_000)
  void refreshResources(null, true)
  await settle()
  expect(query).toHaveBeenCalledTimes(2)
})

test('a change is announced to those who asked for its domain, while they and their account last', async () => {
  const heard = vi.fn()
  const screen = effectScope()
  screen.run(() => onResourceChange(['pricing'], heard))
  notifyResourceChange(['events'])
  notifyResourceChange(['events', 'pricing'])
  notifyResourceChange(null)
  await settle()
  notifyResourceChange(null)
  resetAccountData()
  await settle()
  notifyResourceChange(null)
  screen.stop()
  await settle()
  expect(heard).toHaveBeenCalledTimes(2)
})

test('a single fetch takes a fresh answer unless forced, and gives way to a newer one', async () => {
  const { answers, query } = slowQuery<string>()
  const { fetchResource, cachedRef } = resourcesOf('friends', query)
  const first = fetchResource('friends', [], { force: true })
  const second = fetchResource('friends', [], { force: true })
  answers[1]!('newest')
  expect(await Promise.all([first, second])).toEqual(['newest', 'newest'])
  expect(await fetchResource('friends', [])).toBe('newest')
  expect(query).toHaveBeenCalledTimes(2)
  expect(cachedRef('friends', []).value).toBe('newest')
})

test('a single fetch that its caller gives up stays given up', async () => {
  const query = vi.fn().mockRejectedValue(new DOMException('', 'AbortError'))
  await expect(resourcesOf('friends', query).fetchResource('friends', [])).rejects.toThrow()
  expect(query).toHaveBeenCalledTimes(1)
})

test('a single fetch ends with the account', async () => {
  const fetched = resourcesOf('friends', slowQuery().query).fetchResource('friends', [])
  resetAccountData()
  await expect(fetched).rejects.toThrow('请求已取消')
})

test("a single fetch that ignores its signal doesn't hand the last account's answer to the next", async () => {
  const { fetchResource } = resourcesOf('friends', async () => 'of account 1')
  await fetchResource('friends', [])
  const fetched = fetchResource('friends', [], { force: true })
  resetAccountData()
  await expect(fetched).rejects.toThrow('请求已取消')
})

describe('what is written while a fetch is under way is newer than its answer', () => {
  interface Room {
    locked: boolean
    title: string
  }
  async function begin() {
    const { answers, query } = slowQuery<Room>()
    const view = show(query)
    const page = resourcesOf('clubs', query)
    answers[0]!({ locked: false, title: '旧' })
    await settle()
    void view.current.refetch()
    await settle()
    const write = (fields: Partial<Room>) =>
      page.changeResource('clubs' as 'friends', [], (room) => ({ ...room, ...fields }))
    return { answers, query, view, write, record: page.cachedRef('clubs' as 'friends', []) }
  }

  test('a changed field stays, the others are as the server says', async () => {
    const { answers, view, write } = await begin()
    write({ locked: true })
    expect(view.current.data.value).toEqual({ locked: true, title: '旧' })
    answers[1]!({ locked: false, title: '新' })
    await settle()
    expect(view.current.data.value).toEqual({ locked: true, title: '新' })
  })

  test('it outlasts a fetch that fails and is tried again', async () => {
    const { query, view, write } = await begin()
    query.mockRejectedValueOnce(new TypeError('Failed to fetch'))
    const failing = view.current.refetch()
    write({ locked: true })
    await failing
    expect(view.current.data.value).toEqual({ locked: true, title: '旧' })
  })

  test('a whole record replaces the older answer, and is fetched once more', async () => {
    const { answers, query, view, record } = await begin()
    record.value = { locked: true, title: '自己改的' }
    answers[1]!({ locked: false, title: '旧' })
    await settle()
    expect(view.current.data.value).toEqual({ locked: true, title: '自己改的' })
    expect(query).toHaveBeenCalledTimes(3)
  })
})

test('only the newest run counts, until its scope or its account ends', () => {
  const scope = effectScope()
  const { begin, end } = scope.run(useLatest)!
  const runs = [begin(), begin()]
  expect(runs.map(({ aborted }) => aborted)).toEqual([true, false])
  end()
  runs.push(begin())
  resetAccountData()
  runs.push(begin())
  scope.stop()
  expect(runs.map(({ aborted }) => aborted)).toEqual([true, true, true, true])
})
