/*
 * Checks friends, friend requests, invitations and the user's own presence through the whole
 * social model, against a server whose answers each test sets by route. A test signs in with its
 * first answers, opens the model, and may swap an answer before the next request. Answers from
 * `held` arrive only on `release`, so that a test can put requests and replies in a chosen order.
 */
import type { Friend } from '@vostrala/api/records/social'
import { expect, test } from 'vitest'
import { refreshFriendRequests } from '../../../people'
import { setActiveRoom } from '../../../seat'
import { held, openSocial, refusal, row, settle, signIn } from '../social.fixture'

/**
 * A friend who is offline and has neither remark nor group, unless `fields` says otherwise.
 */
const friend = (user_id: number, nickname: string, fields?: Partial<Friend>) => ({
  user_id,
  nickname,
  presence: 'offline' as const,
  remark: '',
  group_name: null,
  ...fields,
})
/**
 * Request n comes from user 20 + n, so accepting requests 1 and 3 should bring the friends 21 and
 * 23.
 */
const incoming = (...ids: number[]) => ({
  incoming: ids.map((id) => ({ id, user_id: 20 + id, message: '' })),
})

// A group name of spaces counts as none, and names are trimmed. Dan stands before Bob in the last
// group although he comes later in the answer, because he is online. Bobby is shown by his remark,
// so the search for "bob" finds only Bob.
test('friends stand in their groups, those without one last, and are found by the name that is shown', async () => {
  const items = [
    friend(2, 'Bob', { group_name: '  ' }),
    friend(3, 'Bobby', { group_name: '周末档', remark: '小熊' }),
    friend(4, 'Cat', { group_name: '固定队 ' }),
    friend(5, 'Dan', { presence: 'online' }),
  ]
  await signIn({ 'GET /friends': { items } })
  const { model } = await openSocial()
  const groups = () =>
    model.friendGroups.map(([name, friends]) => `${name} ${friends.map(({ user_id }) => user_id)}`)
  expect(groups()).toEqual(['固定队 4', '周末档 3', '未分组 5,2'])
  model.search = ' bOB '
  expect(groups()).toEqual(['未分组 2'])
})

// The error belongs to the friends section, so it is hidden while the messages are shown.
test('friends that failed to load are not taken for none, and are tried again on their own', async () => {
  const { server } = await signIn({ 'GET /friends': refusal('维护中') })
  const { model } = await openSocial()
  expect(model.error).toBe('')
  model.selectSection('friends')
  expect(model.error).toBe('维护中')
  await model.retryLoad()
  model.selectSection('messages')
  expect(model.error).toBe('')

  const retry = held()
  server['GET /friends'] = retry.answer
  model.selectSection('friends')
  void model.retryLoad()
  // The retry must show as loading although an earlier attempt has already ended in failure.
  await expect.poll(() => model.loading).toBe(true)
  await retry.release({ items: [friend(2, 'Bob')] })
  expect([model.error, model.friendList.length]).toEqual(['', 1])
})

// Cat has no conversation yet and waits for the server. Bob's is row 2 of the list, so it opens at
// once and aborts the move for Cat, which resets `openingChat` to 0. Cat's late answer must then
// change nothing.
test('a chat that is in the list opens as it is there, whatever the server does; a new one shows that it opens', async () => {
  const slow = held()
  await signIn({
    'GET /conversations': { items: [row(1), row(2, { pinned: true, unread: 3 })] },
    'POST /conversations/direct': slow.answer,
  })
  const { model } = await openSocial()
  model.selectSection('friends')
  void model.startChat(friend(103, 'Cat'))
  expect(model.openingChat).toBe(103)
  void model.startChat(friend(102, 'Bob'))
  expect([model.openingChat, model.section]).toEqual([0, 'messages'])
  await slow.release(row(3))
  expect(model.current).toMatchObject({ id: 2, pinned: true, unread: 3 })
})

test('a chat opened during the first load survives its answer; of two opened chats the later wins', async () => {
  const [list, slow] = [held(), held()]
  const { server } = await signIn({
    'GET /conversations': list.answer,
    'POST /conversations/direct': slow.answer,
  })
  const { model, listed } = await openSocial()
  void model.startChat(friend(103, 'Cat'))
  // Lets the first request take the held answer before the route gets another one.
  await settle()
  server['POST /conversations/direct'] = row(2)
  await model.startChat(friend(102, 'Bob'))
  await slow.release(row(3))
  await list.release({ items: [row(1)] })
  // The first load answers without row 2, which must be kept beside row 1. Cat's answer also came
  // after Bob's, yet row 3 is neither listed nor opened.
  expect([listed(), model.current?.id]).toEqual([[1, 2], 2])
})

// The cases are a sent invitation, one refused for this friend inside a successful answer, and a
// request that failed as a whole.
test.each([
  [{ sent: 1, failed: [] }, '已把「开荒」发给 Bob'],
  [{ sent: 0, failed: [{ reason: '对方已在房间' }] }, 'Bob：对方已在房间'],
  [refusal('太频繁了'), '太频繁了'],
])('invitation %#', async (answer, text) => {
  const { sent } = await signIn({
    'GET /friends': { items: [friend(2, 'Bob')] },
    'POST /rooms/9/invites': answer,
  })
  const { model, noticed } = await openSocial()
  setActiveRoom({ id: 9, title: '开荒' })
  await settle()
  // The second call returns early, because the first sets `invitingFriend` before it waits for
  // anything. Only one request goes out.
  await Promise.all([model.inviteFriend(2), model.inviteFriend(2)])
  expect([noticed(), model.invitingFriend, sent('POST /rooms/9/invites').length]).toEqual([text, 0, 1])
})

// All four requests are selected, then request 4 vanishes in a refresh, so the batch settles
// three. Requests 1 and 3 succeed and 2 fails, which gives the counts in the message.
test('a batch of requests counts its failures and fetches both lists although they are fresh', async () => {
  const { server, sent } = await signIn({
    'GET /friends/requests': incoming(1, 2, 3, 4),
    'POST /friends/requests/2/accept': refusal('不行'),
  })
  const { model } = await openSocial()
  model.toggleAllRequests()
  server['GET /friends/requests'] = incoming(1, 2, 3)
  await refreshFriendRequests(true)
  await settle()
  server['GET /friends/requests'] = incoming(2)
  server['GET /friends'] = { items: [friend(21, 'A'), friend(23, 'B')] }
  // The rejection of request 2 comes while the batch is already settling it, and must not be sent.
  await Promise.all([model.settleSelected('accept'), model.settleRequest(2, 'reject')])
  expect(model.requestsError).toBe('2 条已处理，1 条失败，请重试')
  expect([model.selectedRequests.size, model.requestCount, model.friendList.length]).toEqual([0, 1, 2])
  expect(sent('POST /friends/requests/2/reject')).toEqual([])
})

// While the preferences are unknown, a change sends no PATCH and shows why the load failed. The
// action of that notice loads them again.
test('the own presence cannot be changed before it is known, and its load can be tried again', async () => {
  const { server, sent } = await signIn({ 'GET /social/preferences': refusal('读不到') })
  const { model, noticed } = await openSocial()
  await model.changePresence('invisible')
  expect([noticed(), model.error, sent('PATCH /social/preferences')]).toEqual(['读不到', '', []])
  server['GET /social/preferences'] = { presence_visible: false }
  model.notice.runAction(model.notice.current.value!.id)
  await settle()
  expect([model.presenceLoaded, model.preferences.presence_visible]).toEqual([true, false])
})
