/*
 * Tests the friend list, remarks, pushes and requests through the real data layer, with `fetch`
 * and the `vostrala` bridge replaced. Each `fetch` is parked in `open` until `answer` or `refuse`
 * replies to it, so a test decides the order in which answers arrive. `load` requests and answers
 * one friend list, and `shown` reads the result as a name and a presence per friend. Each test
 * starts with no open requests and with the account data reset.
 */
import type { Friend } from '@vostrala/api/records/social'
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { api } from '../core/api'
import { installDataLayer, resetAccountData, useAccount } from '../core/data'
import { setClientOnlineId, setToken } from '../core/request'
import { useResource } from '../core/resources'
import * as people from '.'

const { displayName, friendList, handleFriendPush, refreshFriends, updateFriend } = people
const app = createApp({ render: () => null })
installDataLayer(app)

/** Requests that wait for their answer, the oldest first. */
let open: { call: string; body: unknown; reply: (response: Response) => void }[]
const waiting = () => open.map(({ call }) => call)

async function answer(call: string, body: object = {}, status = 200) {
  // A request may leave only some asynchronous steps after the action that causes it.
  await vi.waitFor(() => expect(waiting()).toContain(call), { interval: 1 })
  // Takes the oldest of equal calls, and removes it so that it can't be answered twice.
  const [request] = open.splice(waiting().indexOf(call), 1)
  request!.reply(Response.json(body, { status }))
  await flushPromises()
  return request!.body
}
const refuse = (call: string) => answer(call, { error: { code: 'bad', message: '不行' } }, 400)

const friend = (user_id: number, nickname: string, fields: Partial<Friend> = {}) => ({
  user_id,
  nickname,
  presence: 'offline',
  remark: '',
  group_name: null,
  ...fields,
})
async function load(...items: object[]) {
  // Both run side by side, as the fetch can't end before its answer is given.
  await Promise.all([refreshFriends(true), answer('GET /friends', { items })])
}
const pushPresence = (user_id: unknown, presence: unknown) =>
  handleFriendPush({ type: 'push.presence', user_id, presence })
const shown = () => friendList.value.map(({ user_id, presence }) => `${displayName(user_id)} ${presence}`)

beforeEach(async () => {
  open = []
  vi.stubGlobal('fetch', (address: string, { method, body }: RequestInit) => {
    const call = `${method} ${new URL(address).pathname.replace('/api/v1', '')}`
    return new Promise((reply) => open.push({ call, body: body && JSON.parse(body as string), reply }))
  })
  vi.stubGlobal('vostrala', {
    prefs: { get: async () => ({ accounts: [], token: null }), set: async () => {} },
    app: {
      info: async () => ({ version: '1.0.0' }),
      diagnosticEvent: () => {},
      setOnlineSession: async () => 1,
    },
  })
  await setToken('token')
  await setClientOnlineId('online')
  resetAccountData()
})
// One test fakes the date. This restores it even if that test fails.
afterEach(() => vi.useRealTimers())

test('friends who are online come first, each group by the name that the user sees', async () => {
  await load(
    friend(1, 'Ann', { presence: 'online', remark: 'Zed' }),
    friend(2, 'Bob', { presence: 'today' }),
    friend(3, 'Cy', { presence: 'online' }),
  )
  // Ann is sorted by her remark Zed, so Cy comes before her.
  expect(shown()).toEqual(['Cy online', 'Zed online', 'Bob today'])
  pushPresence(2, 'online')
  pushPresence(3, 'just_now')
  // This presence isn't text and player 9 below isn't a friend, so neither push changes the list.
  pushPresence(1, null)
  pushPresence(9, 'online')
  expect(shown()).toEqual(['Bob online', 'Zed online', 'Cy just_now'])
  expect([displayName(9), displayName(9, '房主')]).toEqual(['玩家', '房主'])
})

test('a presence pushed during a fetch wins over its answer, and over no later one', async () => {
  const fetched = refreshFriends()
  // The list hasn't arrived yet, so this presence must be kept and applied over the `offline` in
  // the answer.
  pushPresence(1, 'online')
  await Promise.all([fetched, answer('GET /friends', { items: [friend(1, 'Ann')] })])
  expect(shown()).toEqual(['Ann online'])
  // This fetch starts after the push, so its own `offline` stands.
  await load(friend(1, 'Ann'))
  expect(shown()).toEqual(['Ann offline'])
})

test('a presence makes neither a missing nor a stale list pass for fresh', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  for (const name of ['Ann', 'Anna']) {
    // In the first round there is no list and no fetch to apply this to. In the second the list is
    // 31 seconds old, and the push mustn't make it count as new.
    pushPresence(1, 'online')
    await Promise.all([refreshFriends(), answer('GET /friends', { items: [friend(1, name)] })])
    // The list is fresh now, so this must send nothing. A request would stay unanswered and hang
    // the test.
    await refreshFriends()
    expect(shown()).toEqual([`${name} offline`])
    vi.advanceTimersByTime(31_000)
  }
})

test('a first load that a push overtakes ends with the newer answer, also while a view holds the list', async () => {
  useAccount().currentUser = { id: 9 } as never
  const view = effectScope()
  onTestFinished(() => view.stop())
  app.runWithContext(() => view.run(() => useResource('friends', [])))
  const first = refreshFriends()
  handleFriendPush({ type: 'push.friend.accepted' })
  // The push reloads both lists. A failure of this one is swallowed and mustn't disturb the other.
  await refuse('GET /friends/requests')
  // The oldest call is answered first, so this empty list belongs to the earlier load. `first`
  // must still end with the later list, which holds Ann.
  await answer('GET /friends', { items: [] })
  await answer('GET /friends', { items: [friend(1, 'Ann')] })
  expect(await first).toHaveLength(1)
})

test('nothing of one account reaches the next: no answer, no rollback', async () => {
  await load(friend(1, 'Ann', { remark: 'private' }))
  const late = Promise.allSettled([
    updateFriend(1, { remark: 'same', groupName: null }),
    refreshFriends(true),
  ])
  await vi.waitFor(() => expect(open).toHaveLength(2))
  // Set aside, because `answer` takes the oldest match and would otherwise reply to the first
  // account's `GET /friends` during the next load.
  const ofFirstAccount = open.splice(0)
  resetAccountData()
  expect(shown()).toEqual([])

  // The same friend now has the very remark that the failing edit had set. A rollback that ignored
  // the change of account would put `private` back here.
  await load(friend(1, 'Ann', { remark: 'same' }))
  open.push(...ofFirstAccount)
  await refuse('PATCH /friends/1')
  await answer('GET /friends', { items: [friend(2, 'Bob')] })
  expect(await late).toMatchObject([{ status: 'rejected' }, { reason: { message: '请求已取消' } }])
  expect([shown(), waiting()]).toEqual([['same offline'], []])
})

test('a remark shows at once, outlasts an older answer, and a failure takes back only its own values', async () => {
  await load(friend(1, 'Ann'))
  const older = refreshFriends(true)
  const failing = updateFriend(1, { remark: 'one', groupName: '固定队' }).catch((error) => error.message)
  // This list was requested before the edit, so its empty remark mustn't replace `one`.
  await Promise.all([older, answer('GET /friends', { items: [friend(1, 'Ann')] })])
  expect(displayName(1)).toBe('one')
  await refuse('PATCH /friends/1')
  expect(await failing).toBe('不行')
  expect(friendList.value).toMatchObject([{ remark: '', group_name: null }])

  // Both edits are in the cache before either is answered. When `one` is refused, the cache holds
  // `two`, so nothing is taken back.
  const changes = ['one', 'two'].map((remark) =>
    updateFriend(1, { remark, groupName: remark }).catch(() => {}),
  )
  await refuse('PATCH /friends/1')
  expect(await answer('PATCH /friends/1')).toEqual({ remark: 'two', group_name: 'two' })
  await Promise.all(changes)
  expect(friendList.value).toMatchObject([{ remark: 'two', group_name: 'two' }])
})

test.each([
  ['POST /friends/requests', api.sendFriendRequest, false, true],
  ['POST /friends/requests/5/accept', api.acceptFriendRequest, true, true],
  ['POST /friends/requests/5/reject', api.rejectFriendRequest, false, true],
  ['POST /friends/requests/5/cancel', api.cancelFriendRequest, false, true],
  ['DELETE /friends/5', api.deleteFriend, true, false],
] as const)(
  'after %s what it changed is loaded again, however fresh',
  async (call, action, friends, requests) => {
    // Both lists are loaded first and thus fresh, so only the action can cause the requests that
    // follow.
    await Promise.all([load(), people.refreshFriendRequests(), answer('GET /friends/requests')])
    const done = action(5)
    await answer(call)
    if (friends) await answer('GET /friends', { items: [friend(1, 'Ann')] })
    if (requests) await answer('GET /friends/requests', { incoming: [{ id: 6 }], outgoing: [{ id: 7 }] })
    await done
    expect(friendList.value).toHaveLength(friends ? 1 : 0)
    expect([...people.incomingRequests.value, ...people.outgoingRequests.value]).toEqual(
      requests ? [{ id: 6 }, { id: 7 }] : [],
    )
  },
)
