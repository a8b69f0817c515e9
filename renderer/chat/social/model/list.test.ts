/*
 * Checks which conversations the social layer lists and in what order, and what its filters,
 * menus, notices and steward search do to them. `openList` signs in with a given list and opens
 * the model, and the tests then compare the listed ids after each action. The search tests add a
 * fake clock, because a request goes out only after typing has paused. Where the order of answers
 * matters, `held` delays one of them.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { computed } from 'vue'
import { notifyResourceChange } from '../../../core/data'
import { clubRow, held, ME, openSocial, refusal, row, serviceRow, settle, signIn } from '../social.fixture'

// Restores the clock even when a test fails halfway, so that the next test doesn't inherit a fake
// one.
afterEach(() => vi.useRealTimers())

const pending = { service_pending: true }

/**
 * A steward gets club 7 before the model opens. The search tests use the same club in their
 * routes.
 */
async function openList(items: object[], steward = false) {
  const signedIn = await signIn({ 'GET /conversations': { items } })
  if (steward) signedIn.account.stewardClubs = [{ id: 7, name: '萤火' }]
  return { ...signedIn, ...(await openSocial()) }
}

// Row 2 is missing from the first list because the user is its member, which puts it in the
// service channel. Row 3 is a member whom the user serves, so it stands among the chats. Row 5
// belongs to a room, and the user is in none.
test('each channel lists its own, and marks its tab', async () => {
  const { model, listed } = await openList([
    row(1, { unread: 2, muted: true, last_body: 'Good Game' }),
    serviceRow(2, ME, { unread: 1 }),
    serviceRow(3, 20),
    clubRow(4, 5, { pinned: true }),
    row(5, { kind: 'room', room_id: 9, unread: 3, last_mention_seq: 5 }),
  ])
  expect([listed(), model.channelAttention, model.memberServiceAttention]).toEqual([[4, 1, 3], '', '·'])
  expect(model.visibleUnread).toBe(3)
  model.search = ' gOOD '
  expect(listed()).toEqual([1])
  model.openStewardChannel()
  expect([listed(), model.current?.id, model.showConversationFilters]).toEqual([[2], 2, false])
})

// Opening row 2 from the filtered list keeps it there after it has been read, so it doesn't vanish
// under the cursor. Each of the three endings must forget such rows.
test.each(['another filter', 'collapsing', '全部已读'])(
  'a row read under 未读 stays until %s',
  async (end) => {
    const { model, listed } = await openList([row(1), row(2, { unread: 1 }), row(3, { unread: 2 })])
    model.setConversationFilter('unread')
    model.selectConversation(model.filteredConversations[0]!)
    await model.chat.markRead(2)
    expect([listed(), model.filteredConversations.map(model.isKeptInFilter)]).toEqual([
      [2, 3],
      [true, false],
    ])
    if (end === 'another filter') model.setConversationFilter('all')
    else if (end === 'collapsing') model.collapseSocial()
    else await model.markVisibleConversationsRead()
    // After collapsing, the filter is still 未读 and this call does nothing, so the row must have
    // been dropped by the collapse itself.
    model.setConversationFilter('unread')
    await settle()
    expect(listed()).toEqual(end === '全部已读' ? [] : [3])
  },
)

// The toggle must stay on screen after the rows are hidden, or a steward could not bring them
// back. The 待回复 filter goes, as it would have nothing to list.
test('hiding the conversations that a steward serves closes the open one and ends the 待回复 filter', async () => {
  const { model, listed } = await openList([serviceRow(1, 20, pending), row(2)], true)
  model.setConversationFilter('pending')
  expect([listed(), model.current?.id]).toEqual([[1], 1])
  model.toggleStewardConversations()
  expect([listed(), model.current, model.conversationFilter]).toEqual([[2], null, 'all'])
  expect([model.showStewardConversationsToggle, model.showPendingFilter]).toEqual([true, false])
})

// Resolving row 2 fails, while for row 1 only the read mark fails. That makes two done and one
// failed, and row 2 alone stays under the filter.
test('全部已处理 counts what failed, which stays pending; a lost read mark is no failure', async () => {
  const rows = [
    serviceRow(1, 21, { ...pending, unread: 1 }),
    serviceRow(2, 22, pending),
    serviceRow(3, 23, pending),
  ]
  const { model, server, listed, noticed } = await openList(rows, true)
  server['POST /conversations/2/resolve'] = server['POST /conversations/1/read'] = refusal('不行')
  model.setConversationFilter('pending')
  await model.resolveAllPendingConversations()
  expect([noticed(), listed(), model.resolving]).toEqual(['已处理 2 条，1 条失败', [2], 0])
  server['POST /conversations/2/resolve'] = {}
  await model.resolveServiceConversation(rows[1]!)
  // The success takes the place of the earlier failure notice instead of standing beside it.
  expect(model.notice.notices.value.map(({ text }) => text)).toEqual(['已标记为已处理'])
})

// Only the steward's side of a pending service conversation can be marked as done. A room
// conversation can be muted, but neither pinned nor deleted.
test.each([
  [row(1, { pinned: true }), ['取消置顶', '免打扰', '-', '删除会话']],
  [serviceRow(1, 20, pending), ['标记已处理', '置顶', '免打扰', '-', '删除会话']],
  [serviceRow(1, ME, pending), ['置顶', '免打扰', '-', '删除会话']],
  [row(1, { kind: 'room', muted: true }), ['取消免打扰']],
])('the menu of row %#', async (conversation, labels) => {
  const { model, machine } = await openList([])
  await model.openConversationMenu(conversation)
  expect(machine.app.popupMenu.mock.lastCall![0].map((item) => ('label' in item ? item.label : '-'))).toEqual(
    labels,
  )
})

test('a setting changes only when the server agrees', async () => {
  const { model, server, listed, noticed } = await openList([row(1), row(2)])
  server['PATCH /conversations/2'] = refusal('置顶太多了')
  await model.togglePinned(row(2))
  expect([listed(), noticed()]).toEqual([[1, 2], '置顶太多了'])
  // The server was only slow, and the change arrives after all.
  model.chat.applySettings(2, { pinned: true })
  await settle()
  // The pin puts row 2 first, and the failure notice goes because what it reported is no longer
  // true.
  expect([listed(), noticed()]).toEqual([[2, 1], undefined])
  model.chat.applySettings(2, { pinned: false })
  server['PATCH /conversations/2'] = {}
  await model.togglePinned(row(2))
  expect(listed()).toEqual([2, 1])
})

// A computed doesn't notice that `Date` moves on, so the value can change only if an interval
// prompts it. The clock passes the end of the pause, at 60 seconds, by one more second.
test('a pause of the AI ends on screen when its time is up', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  const { model } = await openList([])
  const end = new Date(Date.now() + 60_000).toISOString()
  const isPaused = computed(() => model.clubServiceAIPaused(end))
  expect(isPaused.value).toBe(true)
  vi.advanceTimersByTime(61_000)
  expect(isPaused.value).toBe(false)
})

// The second flash starts 1000 ms into the first, whose timer had 150 ms left and must not end it.
// The new one lasts its full 1400 ms.
test('a flash lasts from its latest cause', async () => {
  const { model } = await openList([row(1)])
  vi.useFakeTimers()
  model.chat.lastBumped = { id: 1, kind: 'new', token: 1 }
  expect(model.flashingConversations).toEqual({ 1: 'new' })
  vi.advanceTimersByTime(1000)
  model.triggerConversationFlash(1, 'locate')
  vi.advanceTimersByTime(1399)
  expect(model.flashingConversations).toEqual({ 1: 'locate' })
  vi.advanceTimersByTime(1)
  expect(model.flashingConversations).toEqual({})
})

describe('the search of a steward', () => {
  const INBOX = 'GET /clubs/7/service-conversations'
  // The total equals the number of items by default, which means that there is no further page.
  const found = (items: object[], total = items.length) => ({ items, total, page_size: 2 })
  // With a total of three members and two per page, a first page of two leaves one more to load.
  const members = (...ids: number[]) => ({
    ...found([]),
    members: ids.map((user_id) => ({ user_id, nickname: '会员', passport_id: '1' })),
    member_total: 3,
  })

  async function openSearch(items: object[] = []) {
    const list = await openList(items, true)
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    // Typing and then waiting 250 ms is just enough for a request to go out. A shorter pause
    // leaves the keyword unasked.
    async function type(text: string, pauseMs = 250) {
      list.model.search = text
      await vi.advanceTimersByTimeAsync(pauseMs)
      await settle()
    }
    const asked = () => list.sent(INBOX).map(({ query }) => `${query.get('keyword')} ${query.get('page')}`)
    return { ...list, type, asked }
  }

  // 阿 is replaced after 249 ms and never asked for. The answer for 阿橘 arrives after that for 小熊
  // and must not overwrite it. The last call leaves the text as it is and only lets time pass, so
  // the third request comes from the change of the inbox.
  test('asks once typing pauses, drops older answers, and asks again when the inbox changes', async () => {
    const { server, type, asked, listed } = await openSearch()
    const slow = held()
    server[INBOX] = slow.answer
    await type('阿', 249)
    await type('阿橘')
    server[INBOX] = found([serviceRow(2, 22)])
    await type('小熊')
    await slow.release(found([serviceRow(1, 21)]))
    expect(listed()).toEqual([2])
    notifyResourceChange(['club-service'])
    await type('小熊')
    expect(asked()).toEqual(['阿橘 1', '小熊 1', '小熊 1'])
  })

  // Row 1 keeps its local text because its `last_seq` of 9 is ahead. Row 2 ties with the answer,
  // and the local row wins ties, so it isn't pending. Row 3 is not in the answer and disappears.
  // Rows 4 and 1 have the same time, so the higher id comes first.
  test('replaces the local service rows, of which settings and all but older ones win; a found row opens', async () => {
    const local = [serviceRow(1, 21, { last_seq: 9, last_body: '新' }), serviceRow(2, 22, { pinned: true })]
    const { model, server, type } = await openSearch([...local, serviceRow(3, 23)])
    const sameTime = { last_message_at: local[0]!.last_message_at }
    server[INBOX] = found([
      serviceRow(1, 21, { last_body: '旧' }),
      serviceRow(2, 22, pending),
      serviceRow(4, 24, sameTime),
    ])
    await type('管家')
    expect(model.filteredConversations).toMatchObject([
      { id: 2, pinned: true, service_pending: false },
      { id: 4, club_name: '萤火' },
      { id: 1, last_body: '新' },
    ])
    model.selectConversation(model.filteredConversations[1]!)
    expect([model.current?.id, model.search]).toEqual([4, '管家'])
  })

  // The failed second page is asked for again, not the first. Its answer then holds a conversation
  // instead of members, so the pages no longer fit together and the search starts again from page
  // 1.
  test('pages through members, keeps them over a failure, and starts over when a conversation turns up', async () => {
    const { model, server, type, asked, listed } = await openSearch()
    server[INBOX] = members(21, 22)
    await type('会员')
    server[INBOX] = refusal('忙')
    await model.loadMoreStewardSearch()
    expect([model.stewardSearchError, model.stewardSearchMembers.length]).toEqual(['忙', 2])
    server[INBOX] = found([serviceRow(1, 21)])
    await model.retryStewardSearch()
    expect(asked()).toEqual(['会员 1', '会员 2', '会员 2', '会员 1'])
    expect([listed(), model.stewardSearchMembers, model.stewardSearchHasMore]).toEqual([[1], [], false])
  })

  // Typing the same keyword again changes nothing, so conversation 6 opens. Another keyword
  // abandons the opening at once, even before the pause that would send a request. The busy flag
  // must fall in both cases.
  test.each([
    ['opens', '会员', 6],
    ['is abandoned by a new keyword', '别人', undefined],
  ])('the conversation begun with a member %s', async (_case, keyword, shown) => {
    const { model, server, type } = await openSearch()
    const opening = held()
    server[INBOX] = members(21)
    server['POST /conversations/club-service/7'] = opening.answer
    await type('会员')
    void model.startStewardConversation(model.stewardSearchMembers[0]!)
    await type(keyword, 0)
    await opening.release({ id: 6, conversation_summary: serviceRow(6, 21) })
    expect([model.current?.id, model.startingStewardConversation]).toEqual([shown, false])
  })
})
