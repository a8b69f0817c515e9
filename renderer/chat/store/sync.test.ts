/*
 * Runs the real chat store and its sync against a mocked socket, spied HTTP calls and a stubbed
 * bridge, and checks the rows, requests, notices and sounds that result. Input enters through
 * store calls, `forwardChatPush` and changes of `ready`; `settle` then lets the asynchronous work
 * finish before a test looks at the outcome. One store and one running sync serve all tests, so
 * `beforeEach` signs in, restores the default answers and clears the recorded calls. Time is
 * faked, because polling, typing and the distrust of the socket depend on it.
 */
import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import type { SocialPreferences } from '@vostrala/api/records/social'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { Ref } from 'vue'
import { api } from '../../core/api'
import { accountKey, queryCache, resetAccountData, useAccount } from '../../core/data'
import { harvestDirectories } from '../../core/directories'
import { SocketError, socketReady, socketRequest } from '../../core/socket'
import { ME, message, PEER, row, serviceRow, signIn } from '../model/records.fixture'
import { forwardChatPush, openStewardConversation, setChatNoticeView, startChatSync, useChat } from '.'
import { playNoticeSound } from './notice-sound'
import type { ChatPush } from './pushes'
import { settle } from './server.fixture'

// `SocketError` stays real, so the transport can still recognise a lost answer. The state is
// `offline` and not `idle`, because an `idle` socket would suppress the resync that follows a lost
// connection.
vi.mock('../../core/socket', async (original) => ({
  ...(await original<object>()),
  socketReady: (await import('vue')).ref(false),
  socketState: { value: 'offline' },
  socketRequest: vi.fn(async () => ({})),
}))
vi.mock('./notice-sound', () => ({ playNoticeSound: vi.fn(async () => {}) }))

/**
 * This is the same ref that the transport and the polling read. Writing to it switches between
 * socket and HTTP.
 */
const ready = socketReady as unknown as Ref<boolean>
const notifications = {
  show: vi.fn(async (_notice: object) => true),
  configure: vi.fn(),
  view: vi.fn(),
  read: vi.fn(),
}
/**
 * `structuredClone` rejects Vue proxies, so this mock accepts only plain rows, such as `commit`
 * makes with `toRaw`.
 */
const chatCache = { get: vi.fn(), set: vi.fn(async (_id: number, cache: object) => structuredClone(cache)) }
const list = vi.spyOn(api, 'listConversations')
const history = vi.spyOn(api, 'listMessages')
const chat = useChat()

// The order matters. The timers are faked before the sync can start its interval, and the bridge
// is stubbed before `startChatSync`, whose immediate watcher calls `configure` and `view` at once.
// A second call of `startChatSync` would return early, so it runs once for all tests.
beforeAll(() => {
  vi.useFakeTimers()
  vi.stubGlobal('vostrala', { notifications, chatCache, peopleCache: { set: async () => {} } })
  // The preferences never arrive, so their defaults hold.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  startChatSync({ notifications: true })
})
afterAll(() => vi.useRealTimers())

// `ready` becomes true again, which also ends the polling that an earlier test may have left
// running. The mocks are cleared last, after `settle`, so that the calls made by this preparation
// aren't counted. Clearing keeps the answers set above.
beforeEach(async () => {
  signIn()
  ready.value = true
  list.mockResolvedValue({ items: [], cursor: '' })
  history.mockResolvedValue({ items: [], last_seq: 0 })
  harvestDirectories({ user_id: PEER, nickname: '阿橘', avatar_url: 'peer.png' })
  await settle()
  vi.clearAllMocks()
})

/**
 * Concerns conversation 1 unless `fields` names another.
 */
async function push(type: string, fields: object = {}) {
  forwardChatPush({ type: `push.${type}`, conversation_id: 1, ...fields } as ChatPush)
  await settle()
}
const pushMessage = (seq = 1, fields: Partial<ChatMessage> = {}) =>
  push('message', { message: message(seq, fields) })
const pushMention = (from_user_id = PEER) => push('mention', { seq: 1, preview: '<@0> 集合', from_user_id })
/**
 * Contains the notices that `show` was asked for since the last clearing, including those for
 * which it answered false.
 */
const shown = () => notifications.show.mock.calls.map(([notice]) => notice)
const club = (fields: Partial<Conversation> = {}) => row(1, { kind: 'club', club_name: '萤火', ...fields })

// An id makes `socketTransport.list` use HTTP even while the socket is ready. The second
// `loadHistory` needs no wait after `ready` changes, because the transport is chosen at the time
// of the call.
test('calls take the socket while it is ready and HTTP otherwise; one row always comes over HTTP', async () => {
  await chat.loadHistory(1)
  await chat.loadConversations(true, 1)
  expect(vi.mocked(socketRequest).mock.calls).toEqual([
    ['act.conv.history', { conversation_id: 1, limit: 50 }],
  ])
  expect(list.mock.calls).toEqual([[undefined, 1, '']])
  ready.value = false
  await chat.loadHistory(1)
  expect(history.mock.calls).toEqual([[1, { limit: 50 }]])
})

// Messages reach the store by two ways, a history answer and a push. Message 1 takes the first and
// message 2 the second, and both must end up with `[]` and `{}`.
test('what the server leaves out of a message because it is empty is there for the views', async () => {
  const bare = (seq: number) => ({ ...message(seq), mentions: null, payload: undefined })
  vi.mocked(socketRequest).mockResolvedValueOnce({ items: [bare(1)], last_seq: 1 })
  await chat.loadHistory(1)
  await push('message', { message: bare(2) })
  expect(chat.listOf(1)).toMatchObject([1, 2].map((seq) => ({ seq, mentions: [], payload: {} })))
})

// The timeout leaves open whether the server got the message. `reliably` therefore repeats it over
// HTTP with the same arguments, and the client id keeps it a single message.
test('what the socket loses comes over HTTP, which then serves until a dead connection must have been found', async () => {
  const send = vi.spyOn(api, 'sendMessage').mockImplementation(async (id, outgoing) => ({
    ...message(1, { ...outgoing, conversation_id: id, sender_user_id: ME }),
    checkin_rewards: [],
  }))
  vi.mocked(socketRequest).mockRejectedValueOnce(new SocketError('request_timeout', ''))
  chat.enqueue(1, { body: '一' })
  await settle()
  expect(chat.listOf(1)).toMatchObject([
    { seq: 1, body: '一', client_msg_id: send.mock.lastCall![1].client_msg_id },
  ])
  // `ready` is still true, but the socket is distrusted. The counts are one history request over
  // HTTP and one socket request, the failed send. After exactly 90,000 ms the socket is used
  // again, because `currentTransport` compares with `>=`.
  await chat.loadHistory(1)
  expect([history.mock.calls.length, vi.mocked(socketRequest).mock.calls.length]).toEqual([1, 1])
  await vi.advanceTimersByTimeAsync(90_000)
  await chat.loadHistory(1)
  expect(vi.mocked(socketRequest).mock.lastCall![0]).toBe('act.conv.history')
})

// Room 1 stays after the move to room 2 only because it is on screen. The lost socket causes a
// list load, from which room 3 is dropped at once. Clearing the view removes room 1, and leaving
// all rooms removes room 2.
test('the conversation of a room goes with the room, unless it is on screen', async () => {
  const room = (id: number) => row(id, { kind: 'room', room_id: id, unread: 1 })
  const enter = (id: number) => (useAccount().currentActiveRoom = id ? { id, title: '' } : null)
  enter(1)
  chat.putConversation(room(1))
  setChatNoticeView(1)
  enter(2)
  list.mockResolvedValue({ items: [room(2), room(3)], cursor: '' })
  ready.value = false
  await settle()
  expect(chat.conversations.map(({ id }) => id).sort()).toEqual([1, 2])
  setChatNoticeView(null)
  await settle()
  enter(0)
  await settle()
  expect([chat.unreadCount(), chatCache.set.mock.lastCall]).toMatchObject([0, [ME, { conversations: [] }]])

  // The client starts again. Its cache still has the conversation of a room, and the server doesn't answer.
  chatCache.get.mockResolvedValueOnce({ cursor: '', conversations: [room(1), row(4, { unread: 1 })] })
  list.mockRejectedValue(new Error('down'))
  // The load fails, but the cached rows are used. Both have one unread message, so a total of 1
  // shows that the room's row was left out.
  await expect(chat.hydrate()).rejects.toThrow('down')
  expect(chat.unreadCount()).toBe(1)
})

test.each([
  ['the socket is back', () => (ready.value = true)],
  ['the user signs out', resetAccountData],
])('a lost socket means a resync at once and every ten seconds, until %s', async (_case, end) => {
  // The loads come at 0, 10 and 20 seconds, which makes three. The 60 seconds after `end` would
  // bring six more if the interval were still running.
  ready.value = false
  await vi.advanceTimersByTimeAsync(20_000)
  expect(list).toHaveBeenCalledTimes(3)
  end()
  await vi.advanceTimersByTimeAsync(60_000)
  expect([list.mock.calls.length, vi.mocked(socketRequest).mock.calls.length]).toEqual([3, 0])
})

test('the main process hears whose notices are on, what is on screen and what was read elsewhere', async () => {
  chat.putConversation(row(1, { last_seq: 4, unread: 4 }))
  expect(chatCache.set.mock.lastCall).toMatchObject([ME, { cursor: null, conversations: [{ id: 1 }] }])
  // The row ends at seq 4, so reading up to 3 leaves 4 - 3 = 1 unread.
  await push('conv.read', { last_read_seq: 3 })
  expect([notifications.read.mock.lastCall, chat.unreadCount()]).toEqual([[1, 3], 1])

  // `view` gets 8 twice: once from this call, and once from the sync watcher, which repeats the
  // conversation on screen whenever it configures the notifications. That watcher flushes
  // synchronously, so nothing has to be awaited before the checks.
  setChatNoticeView(8)
  queryCache().setQueryData(accountKey('social-preferences'), {
    notifications_enabled: false,
  } as SocialPreferences)
  expect(notifications.configure).toHaveBeenLastCalledWith({ userId: ME, enabled: false })
  expect(notifications.view.mock.calls).toEqual([[8], [8]])
  await pushMessage(5)
  expect(shown()).toEqual([])
  resetAccountData()
  expect([notifications.configure.mock.lastCall![0].userId, chat.conversations]).toEqual([null, []])
})

// User 3 types before the preview is active and is ignored; user 4 types afterwards and is listed.
test('pushes concern a preview only while it is on screen, and a mention never', async () => {
  chat.openPreview(club())
  await push('typing', { user_id: 3 })
  chat.previewActive = 1
  await push('typing', { user_id: 4 })
  await pushMention()
  expect([chat.typingUsers(1), shown()]).toEqual([[4], []])
})

// `queued` isn't a state of `StewardToolStep`, so step `b` is dropped. Step `a` has an empty
// `done_label` and takes its `label` instead. A value of `active` that isn't a boolean changes
// nothing, so the steward, user 0, goes on typing until the false arrives.
test("the steward's typing shows its known steps; settings change only what they carry", async () => {
  const step = { id: 'a', label: '查询中', done_label: '', state: 'running' }
  await push('steward.typing', {
    active: true,
    tool_step: { ...step, id: 'b', label: '排队', state: 'queued' },
  })
  await push('steward.typing', { active: true, tool_step: step })
  await push('steward.typing', { active: 'no' })
  expect([chat.typingUsers(1), chat.stewardToolSteps(1)]).toMatchObject([
    [0],
    [{ id: 'a', doneLabel: '查询中' }],
  ])
  await push('steward.typing', { active: false })
  expect([chat.typingUsers(1), chat.stewardToolSteps(1)]).toEqual([[], []])

  chat.putConversation(serviceRow(1, { pinned: true, service_pending: true, ai_paused_until: 'later' }))
  // An explicit null overwrites `later`, whereas the fields that are absent keep their values.
  await push('conv.settings', { muted: true, ai_paused_until: null })
  expect(chat.conversations).toMatchObject([
    { muted: true, pinned: true, service_pending: true, ai_paused_until: null },
  ])
})

// Each case has the row, the fields of the message and the expected notice, or null for none.
// Messages that mention the user, or everybody through id 0, give none, because the separate
// mention push announces them.
test.each([
  [
    row(1),
    {},
    { title: '阿橘', body: '第 1 条', kind: 'message', silent: false, avatarUrl: 'peer.png', userId: ME },
  ],
  [row(1), { kind: 'invite' }, { body: '邀请你上车', kind: 'invite' }],
  [row(1), { kind: 'sticker', body: '' }, { body: '发来一条新消息' }],
  [club(), { body: '问问<@2>', mentions: [PEER] }, { title: '萤火', body: '阿橘：问问@阿橘', silent: true }],
  [serviceRow(1), { kind: 'image' }, { body: '阿橘：[图片]', silent: true }],
  [serviceRow(1, { service_member_user_id: ME }), {}, { silent: false }],
  [serviceRow(1), { sender_user_id: 3 }, null],
  [row(1), { sender_user_id: ME }, null],
  [row(1), { mentions: [ME] }, null],
  [row(1), { kind: 'checkin_result' }, null],
  [row(1, { muted: true }), {}, null],
  [row(1, { last_read_seq: 1 }), {}, null],
  [row(1, { kind: 'room' }), {}, null],
  [club(), { mentions: [0] }, null],
])('the notice of message %#', async (conversation, fields, notice) => {
  chat.putConversation({ ...conversation })
  await pushMessage(1, fields)
  // An array must match in length too, so this also rules out a second notice.
  expect(shown()).toMatchObject(notice ? [notice] : [])
})

test.each([
  [
    row(1, { kind: 'room', room_id: 7, room_title: '矿洞', muted: true }),
    PEER,
    { title: '矿洞', body: '阿橘：@全体 集合' },
  ],
  [null, PEER, { title: '有人 @ 了你', kind: 'mention', avatarUrl: '' }],
  [club({ muted: true }), PEER, null],
  [club(), ME, null],
  [serviceRow(1), 3, null],
])('the notice of mention %#', async (conversation, from, notice) => {
  // The row of room 7 would be removed from the list if the user weren't in that room.
  useAccount().currentActiveRoom = { id: 7, title: '' }
  if (conversation) chat.putConversation(conversation)
  else vi.mocked(socketRequest).mockRejectedValueOnce(new Error('down'))
  // Without a row, and with the request failing, the notice falls back on a general title and no
  // avatar. A muted room still announces a mention, but a muted club doesn't.
  await pushMention(from)
  expect(shown()).toMatchObject(notice ? [notice] : [])
})

// The push arrives for an unknown conversation. Its row is loaded by id, hence over HTTP, and only
// then can the title name the member.
test('the first message of a service conversation is announced once its row is here', async () => {
  list.mockResolvedValue({ items: [serviceRow(1, { last_seq: 1, unread: 1 })], cursor: '' })
  await push('message', { message: message(1), service_member_user_id: PEER })
  expect([shown(), list.mock.calls]).toMatchObject([[{ title: '阿橘 · 俱乐部管家' }], [[undefined, 1, '']]])
})

test('in a room, a club is heard only when it mentions the user', async () => {
  chat.putConversation(club())
  useAccount().currentActiveRoom = { id: 7, title: '' }
  await pushMessage()
  await pushMention()
  expect(shown()).toMatchObject([{ kind: 'mention' }])
})

// The last two columns are the answer of `show` and the number of sounds the page must play. A
// club's sounds are limited, so one of its three notices is quiet. A notice that isn't shown makes
// no sound, and for a friend's notice, which isn't silent, the page adds none.
test.each([
  ['a club', club(), true, 2],
  ['a member', serviceRow(1), true, 3],
  ['a member whose conversation is on screen', serviceRow(1), false, 0],
  ['a friend', row(1), true, 0],
])(
  'three notices from %s, three seconds apart, and the sounds of the page',
  async (_case, from, isShown, sounds) => {
    chat.putConversation(from)
    for (const seq of [1, 2, 3]) {
      notifications.show.mockResolvedValueOnce(isShown)
      await pushMessage(seq)
      vi.advanceTimersByTime(3000)
    }
    expect(playNoticeSound).toHaveBeenCalledTimes(sounds)
  },
)

const glow = { id: 7, name: '萤火' }
const openAnswer = vi.spyOn(api, 'openClubServiceConversation')
const inboxItem = vi.spyOn(api, 'getClubServiceInboxItem')

// Conversation 1 comes with a summary first, and is then found in the list when the answer has
// none. Conversation 2 is in neither, so the single inbox call must be for it.
test("a member's conversation is taken from the answer, else from the list, else from the inbox", async () => {
  openAnswer.mockResolvedValueOnce({ id: 1, summary: serviceRow(1, { service_member_online: true }) })
  expect(await openStewardConversation(glow, PEER, () => true)).toBe(1)
  expect(chat.serviceMemberOnline(chat.conversations[0]!)).toBe(true)

  inboxItem.mockResolvedValue(serviceRow(2, { service_member_user_id: 3 }))
  for (const [id, member] of [
    [1, PEER],
    [2, 3],
  ] as const) {
    openAnswer.mockResolvedValueOnce({ id, summary: undefined })
    expect(await openStewardConversation(glow, member, () => true)).toBe(id)
  }
  expect([inboxItem.mock.calls, chat.conversations[0]!.club_name]).toEqual([[[7, 2]], '萤火'])
})

// The second call fails because the summary belongs to `PEER` and not to member 3.
test('nothing is opened for a caller who moved on, for another member, or when it was left meanwhile', async () => {
  openAnswer.mockResolvedValue({ id: 1, summary: serviceRow(1) })
  expect(await openStewardConversation(glow, PEER, () => false)).toBeUndefined()
  await expect(openStewardConversation(glow, 3, () => true)).rejects.toThrow('打开管家会话失败')
  // The call isn't awaited yet. It runs up to its first `await`, so the opening is already tracked
  // when `applyLeft` comes, and `register` then refuses the row.
  const opening = openStewardConversation(glow, PEER, () => true)
  chat.applyLeft(1)
  await expect(opening).rejects.toThrow('打开管家会话失败')
  expect(chat.conversations).toEqual([])
})
