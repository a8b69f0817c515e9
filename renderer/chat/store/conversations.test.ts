import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NoAnswerError } from '../../core/request'
import { atSecond, ME, message, PEER, row, serviceRow } from '../model/records.fixture'
import { delayAnswer, range, settle, startStore } from './server.fixture'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

async function loaded(rows = [row(1)]) {
  const store = startStore(rows)
  await store.chat.loadConversations()
  store.transport.list.mockClear()
  /** Starts a load of the list. The answer shows the state of this moment, but arrives later. */
  function slowLoad(incremental = false) {
    const answer = delayAnswer(store.transport.list)
    void store.chat.loadConversations(incremental)
    return answer
  }
  return { ...store, slowLoad }
}

const outdated = row(9, { kind: 'club', last_seq: 12, last_sender_is_steward: undefined })

test.each([
  ['a sound cache', [row(9)], 'kept', true],
  ['one from before the steward field', [outdated], undefined, true],
  ['one that was cut to its limit', range(9, 208).map((id) => row(id)), undefined, true],
  ['one with a row without its peer', [row(9, { peer_user_id: 0 })], undefined, false],
  ['an empty one', [], undefined, false],
])('hydrating from %s', async (_case, conversations, cursor, cachedRowStays) => {
  const { chat, transport, ids, cache } = startStore([row(1)], { cursor: 'kept', conversations })
  await Promise.all([chat.hydrate(), chat.hydrate()])
  expect(transport.list.mock.calls).toEqual([[cursor, undefined, '']])
  expect([ids().includes(1), ids().includes(9)]).toEqual([true, cachedRowStays])
  expect(cache.save.mock.lastCall![0].cursor).toBe('fresh')
})

test('a cursor that the server refuses gives way to a complete load; without a server the cached list stays', async () => {
  const { chat, transport, ids } = startStore([row(1)], { cursor: 'kept', conversations: [row(9)] })
  transport.list.mockRejectedValueOnce(new Error('down')).mockRejectedValueOnce(new Error('down'))
  await expect(chat.hydrate()).rejects.toThrow('down')
  expect(ids()).toEqual([9])
  transport.list.mockRejectedValueOnce(new Error('unknown cursor'))
  await chat.hydrate()
  expect([ids(), transport.list.mock.lastCall![0]]).toEqual([[1], undefined])
})

test('a list in flight knows the settings of a conversation that has just been opened', async () => {
  const { chat, transport, rowOf } = startStore([row(1, { muted: true, pinned: true })])
  const answer = delayAnswer(transport.list)
  void chat.hydrate()
  chat.putConversation(row(1))
  await answer.arrive()
  expect(rowOf(1)).toMatchObject({ muted: true, pinned: true })
})

test('a conversation that another device hides keeps its messages while it is on screen', async () => {
  const { chat } = await loaded([row(1), row(2)])
  for (const id of [2, 1]) {
    await chat.loadHistory(id)
    chat.merge(id, [message(1)])
  }
  for (const id of [2, 1]) chat.applyLeft(id)
  expect([chat.listOf(2), chat.listOf(1)]).toMatchObject([[], [{ seq: 1 }]])
})

test('a complete load in flight undoes nothing that happened meanwhile', async () => {
  const unread = { last_seq: 3, unread: 3 }
  const { chat, slowLoad, push, rowOf, ids } = await loaded([row(1), row(2, unread), row(3), row(4, unread)])
  const answer = slowLoad()
  await push()
  await chat.markRead(2)
  chat.applyLeft(3)
  chat.applyRead(4, 2)
  chat.addConversationIfMissing(row(5))
  chat.putConversation(row(6))
  await answer.arrive()
  expect(ids().sort()).toEqual([1, 2, 4, 5, 6])
  expect([1, 2, 4].map((id) => rowOf(id)!.unread)).toEqual([1, 0, 1])
})

test('a list answer that was overtaken by a later one takes no row back', async () => {
  const { chat, slowLoad, write, rowOf } = await loaded()
  const older = slowLoad(true)
  write()
  await chat.resync()
  await older.arrive()
  expect(rowOf()).toMatchObject({ last_seq: 1, unread: 1 })
})

test('a complete load that was overtaken removes no conversation that began meanwhile', async () => {
  const { chat, slowLoad, server, ids } = await loaded([])
  const older = slowLoad()
  server.rows.push(row(1))
  await chat.resync()
  await older.arrive()
  expect(ids()).toEqual([1])
})

test("a stranger's second message is in the row, although the answer that brings the row is older", async () => {
  const { chat, transport, server, write, push, rowOf } = await loaded([])
  server.rows.push(row(1))
  const first = delayAnswer(transport.list)
  for (const _ of range(1, 2)) {
    const pushed = write()
    void chat.ensureConversation(1)
    await push(pushed)
  }
  await first.arrive()
  expect(rowOf()).toMatchObject({ last_seq: 2, unread: 2 })
})

test('a read that failed counts here, and is sent again as it was, not for what came after it', async () => {
  const { chat, transport, push, writeMany, rowOf } = await loaded()
  await push()
  transport.read.mockRejectedValueOnce(new Error('down')).mockRejectedValueOnce(new Error('down'))
  await expect(chat.markRead(1)).rejects.toThrow('down')
  await expect(chat.markRead(1)).rejects.toThrow('down')
  writeMany(2)
  await chat.loadConversations()
  expect(rowOf()).toMatchObject({ last_read_seq: 1, unread: 2 })
  await chat.resync()
  await chat.resync()
  expect(transport.read.mock.calls.map(([, seq]) => seq)).toEqual([1, 1, 1])
})

test('a read whose answer got lost reaches the server although nothing else happens', async () => {
  const { chat, transport, push } = await loaded()
  await push()
  transport.read.mockRejectedValueOnce(new NoAnswerError())
  await expect(chat.markRead(1)).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(transport.read.mock.calls).toEqual([
    [1, 1],
    [1, 1],
  ])
})

test.each([
  ['three ahead', row(1), message(3), { unread: 3 }, 0],
  [
    'of the user',
    row(1),
    message(1, { sender_user_id: ME, mentions: [0] }),
    { unread: 0, last_mention_seq: 0 },
    0,
  ],
  ['that mentions the user', row(1), message(1, { mentions: [ME] }), { last_mention_seq: 1 }, 0],
  ['that is late', row(1, { last_seq: 5, last_body: '新' }), message(4), { unread: 0, last_body: '新' }, 0],
  ['that is revoked', row(1), message(1, { revoked_at: atSecond(2) }), { last_seq: 1, last_body: '' }, 0],
  ['of the member', serviceRow(1), message(1), { unread: 1, service_pending: true }, 0],
  ['of the member, three ahead', serviceRow(1), message(3), { unread: 1 }, 1],
  [
    'of a colleague',
    serviceRow(1, { service_pending: true }),
    message(1, { sender_user_id: 3 }),
    { unread: 0, service_pending: false },
    0,
  ],
])('a message %s', async (_case, before, pushed, after, refreshes) => {
  const { chat, rowOf, transport } = await loaded([before])
  chat.bumpConversation(1, pushed)
  expect(rowOf()).toMatchObject(after)
  expect(transport.list).toHaveBeenCalledTimes(refreshes)
})

test('a check-in changes the preview but not the order; a text moves the row up, below pinned ones', async () => {
  const at = (id: number) => row(id, { kind: 'club', last_message_at: atSecond(id) })
  const { chat, ids, rowOf } = await loaded([at(1), at(2), at(3)])
  chat.bumpConversation(1, message(1, { kind: 'checkin', created_at: atSecond(50) }))
  expect([ids(), rowOf()!.last_kind, chat.lastBumped.value?.kind]).toEqual([[3, 2, 1], 'checkin', 'silent'])
  chat.applySettings(2, { pinned: true, muted: null })
  chat.bumpConversation(1, message(2, { created_at: atSecond(51) }))
  expect([ids(), chat.lastBumped.value]).toEqual([[2, 1, 3], { id: 1, kind: 'new', token: 2 }])
})

test.each([
  [undefined, 31],
  [{ includeMuted: false }, 30],
  [{ roomId: null }, 25],
  [{ roomId: 70 }, 27],
  [{ kind: 'club_service' as const }, 24],
])('the unread count with %j is %i', async (filter, count) => {
  const { chat } = await loaded([
    row(1, { unread: 1, muted: true }),
    row(2, { unread: 2, kind: 'room', room_id: 70 }),
    row(3, { unread: 4, kind: 'room', room_id: 71 }),
    serviceRow(4, { unread: 8 }),
    serviceRow(5, { unread: 16, kind: 'club_ai_consult' }),
    row(6, { unread: -5 }),
  ])
  expect(chat.unreadCount(filter)).toBe(count)
})

test('a conversation that begins while the list is searched for another one is found too', async () => {
  const { chat, transport, server, ids } = await loaded([])
  server.rows.push(row(1))
  const first = delayAnswer(transport.list)
  void chat.ensureConversation(1)
  server.rows.push(row(2))
  void chat.ensureConversation(2)
  void chat.ensureConversation(99)
  await first.arrive()
  expect([ids().sort(), transport.list.mock.calls.length]).toEqual([[1, 2], 2])
})

test('requests for one row share a refresh, which repeats once for all that came during it', async () => {
  const { chat, transport } = await loaded([])
  await Promise.all([chat.ensureConversation(5, true), chat.ensureConversation(5, true, false)])
  await Promise.all(range(1, 3).map(() => chat.ensureConversation(6, true)))
  expect(transport.list.mock.calls).toEqual([5, 6, 6].map((id) => [undefined, id, '']))
})

test('a preview stays out of the list and follows its messages', async () => {
  const { chat, push, server, transport, ids } = await loaded([])
  chat.openPreview(row(1, { kind: 'club' }))
  void chat.ensureConversation(1)
  await push()
  await push()
  expect(chat.previewConversation.value).toMatchObject({ last_seq: 2, last_body: '第 2 条', unread: 0 })
  chat.applyRevoked(1, server.log[1]!.id)
  await settle()
  expect([chat.previewConversation.value!.last_body, ids(), transport.list.mock.calls]).toEqual([
    '第 1 条',
    [],
    [],
  ])
  chat.promotePreview(1)
  expect([chat.previewConversation.value, chat.isTemporary(1)]).toEqual([null, false])
})

test('answers for the last account change nothing', async () => {
  const { chat, slowLoad, transport, write, ids, cache } = await loaded()
  write()
  const [list, page] = [slowLoad(), delayAnswer(transport.history)]
  void chat.loadHistory(1)
  const open = chat.beginClubServiceOpen()
  chat.reset()
  cache.save.mockClear()
  await Promise.all([list.arrive(), page.arrive()])
  expect([open.register(serviceRow(2)), ids(), chat.messages.size, cache.save.mock.calls]).toEqual([
    false,
    [],
    0,
    [],
  ])
})

test.each([
  [2, '1,2'],
  [201, undefined],
])('of %i service conversations, those that the server no longer grants go', async (count, knownIds) => {
  const { chat, server, transport, ids } = await loaded(range(1, count).map((id) => serviceRow(id)))
  chat.merge(1, [message(1)])
  server.granted = [2]
  await chat.loadConversations(true)
  expect([transport.list.mock.lastCall, ids(), chat.listOf(1)]).toEqual([
    ['fresh', undefined, knownIds],
    [2],
    [],
  ])
})

test('an opened service conversation outlives a load in flight, and is asked about alone after the next', async () => {
  const { chat, server, slowLoad, transport, ids } = await loaded([serviceRow(1)])
  Object.assign(server, { rows: [], granted: [] })
  const answer = slowLoad()
  expect(chat.beginClubServiceOpen().register(serviceRow(1))).toBe(true)
  await answer.arrive()
  expect([ids(), transport.list.mock.calls.length]).toEqual([[1], 1])
  server.granted = [1]
  await chat.loadConversations()
  expect([ids(), transport.list.mock.lastCall]).toEqual([[1], [undefined, 1, '']])
})

test('an open registers no conversation that was left, none of another kind, and none once finished', async () => {
  const { chat, ids } = await loaded([])
  const open = chat.beginClubServiceOpen()
  chat.applyLeft(1)
  const refused = [open.register(serviceRow(1)), open.register(serviceRow(2, { kind: 'club_ai_consult' }))]
  open.finish()
  expect([...refused, open.register(serviceRow(3)), ids()]).toEqual([false, false, false, []])
})

test('an opened row yields to the newer message and to a setting changed meanwhile', async () => {
  const { chat, push, rowOf } = await loaded([serviceRow(1)])
  const open = chat.beginClubServiceOpen()
  await push()
  chat.applySettings(1, { muted: true })
  open.register(serviceRow(1, { club_name: '萤火', pinned: true }))
  expect(rowOf()).toMatchObject({
    club_name: '萤火',
    pinned: true,
    muted: true,
    last_body: '第 1 条',
    unread: 1,
  })
})

test("a partial read of a service conversation subtracts the other side's messages, or asks when it lacks them", async () => {
  const { chat, transport, rowOf } = await loaded([serviceRow(1, { last_seq: 6, unread: 3 })])
  chat.merge(1, [message(1), message(2, { sender_user_id: 3 })])
  chat.applyRead(1, 2)
  expect([rowOf()!.unread, transport.list.mock.calls.length]).toEqual([2, 0])
  chat.applyRead(1, 4)
  await settle()
  expect([rowOf()!.last_read_seq, transport.list.mock.calls.length]).toEqual([4, 1])
})

test("a member's pushed presence wins over an older list, until a reset; the cache never holds it", async () => {
  const { chat, slowLoad, rowOf, cache } = await loaded([serviceRow(1, { service_member_online: false })])
  const answer = slowLoad()
  chat.applyServicePresence(PEER, true)
  await answer.arrive()
  expect(chat.serviceMemberOnline(rowOf()!)).toBe(true)

  const recordOld = chat.beginServicePresenceSnapshot()
  const resync = chat.resync(true)
  recordOld([serviceRow(1, { service_member_online: true })])
  expect(chat.serviceMemberOnline(rowOf()!)).toBeUndefined()
  await resync
  expect(chat.serviceMemberOnline(rowOf()!)).toBe(false)
  expect(cache.save.mock.lastCall![0].conversations[0]).not.toHaveProperty('service_member_online')
})
