import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { atSecond, message, PEER, row } from '../model/records.fixture'
import { delayAnswer, range, settle, startStore } from './server.fixture'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const local = (second: number) =>
  message(0, { client_msg_id: `local-${second}`, created_at: atSecond(second) })

/** A store with conversation 1 open, which has `count` messages. */
async function opened(count: number) {
  const store = startStore()
  store.writeMany(count)
  await store.chat.loadConversations()
  await store.chat.loadHistory(1)
  store.transport.history.mockClear()
  return { ...store, asked: () => store.transport.history.mock.calls.map(([, query]) => query) }
}

/** A store with conversation 1 open, scrolled back so far that the list has dropped the newest messages. */
async function inThePast() {
  const store = await opened(600)
  while (!store.chat.hasNewer(1)) await store.chat.loadOlder(1)
  return store
}

test('a local message stands before the first confirmed one that is not older', () => {
  const { chat, seqs } = startStore()
  chat.merge(1, [message(6), local(9), message(5), local(5), message(4)])
  expect(seqs()).toEqual([4, 0, 5, 6, 0])
})

test("nobody replaces a stored message by borrowing its client id, and empty ids don't match", () => {
  const { chat, seqs } = startStore()
  chat.merge(1, [message(1, { client_msg_id: 'a' }), message(2), message(3)])
  chat.merge(1, [message(4, { client_msg_id: 'a' })])
  expect(seqs()).toEqual([1, 2, 3, 4])
})

test('a full list drops its oldest confirmed messages, and never a local one', async () => {
  const { chat, seqs } = startStore()
  chat.merge(1, [local(0), ...range(1, 410).map((seq) => message(seq))])
  expect(seqs()).toEqual([...range(12, 410), 0])
  chat.merge(1, range(1, 419).map(local))
  expect(seqs()).toEqual(Array(420).fill(0))
})

test('scrolling far back makes a window that takes no pushes, and paging forward leads out of it', async () => {
  const { chat, seqs, push, transport } = await inThePast()
  await push()
  expect(seqs()).toEqual(range(151, 550))
  await chat.loadNewer(1)

  const last = delayAnswer(transport.history)
  void chat.loadNewer(1)
  await push()
  await last.arrive()
  expect([chat.hasNewer(1), seqs()]).toEqual([false, range(203, 602)])
})

test('the latest page replaces a window; when it fails, the window stays one', async () => {
  const { chat, seqs, transport } = await inThePast()
  transport.history.mockRejectedValueOnce(new Error('down'))
  await expect(chat.loadHistory(1)).rejects.toThrow('down')
  expect(chat.hasNewer(1)).toBe(true)

  const older = delayAnswer(transport.history)
  void chat.loadOlder(1)
  await chat.loadHistory(1)
  await older.arrive()
  expect([chat.hasNewer(1), seqs()]).toEqual([false, range(551, 600)])
})

test('writing from a window leads to the present without a hole', async () => {
  const { chat, seqs } = await inThePast()
  chat.enqueue(1, { body: '回来了' })
  await settle()
  expect([chat.hasNewer(1), seqs()]).toEqual([false, range(202, 601)])
})

test.each([
  [50, range(451, 550)],
  [400, range(851, 900)],
])('reopening after %i more messages keeps only what joins the latest page', async (count, held) => {
  const { chat, seqs, writeMany } = await opened(500)
  writeMany(count)
  await chat.loadHistory(1)
  expect(seqs()).toEqual(held)
  await chat.loadOlder(1)
  expect(seqs()).toEqual(range(held[0]! - 50, held.at(-1)!))
})

test('nothing older is asked for at the first message, or after an empty page', async () => {
  const { chat, asked } = await opened(3)
  expect([await chat.loadOlder(1), asked()]).toEqual([false, []])
  const cut = await opened(60)
  cut.server.log = []
  expect([await cut.chat.loadOlder(1), await cut.chat.loadOlder(1), cut.asked().length]).toEqual([
    false,
    false,
    1,
  ])
})

test.each([
  [10, 0, [], range(1, 11)],
  [10, 3, [{ after_seq: 10, limit: 4 }], range(1, 14)],
  [
    10,
    79,
    [
      { after_seq: 10, limit: 50 },
      { after_seq: 60, limit: 30 },
    ],
    range(1, 90),
  ],
  [10, 900, [{ limit: 50 }], range(862, 911)],
  [0, 3, [{ after_seq: 0, limit: 4 }], range(1, 4)],
  [0, 80, [{ limit: 50 }], range(32, 81)],
])('a push to a list of %i after %i missed ones', async (held, missed, queries, after) => {
  const { push, writeMany, asked, seqs } = await opened(held)
  writeMany(missed)
  await push()
  expect([asked(), seqs()]).toEqual([queries, after])
})

test('a gap that could not be fetched is filled by the next resync', async () => {
  const { chat, push, writeMany, seqs, transport } = await opened(2)
  writeMany(3)
  transport.history.mockRejectedValueOnce(new Error('down'))
  await push()
  expect(seqs()).toEqual([1, 2, 6])
  await chat.resync()
  expect(seqs()).toEqual(range(1, 6))
})

test('an open gap below the latest page is not kept when the conversation is opened again', async () => {
  const { chat, push, writeMany, seqs, transport } = await opened(2)
  writeMany(3)
  const history = transport.history.getMockImplementation()!
  transport.history.mockRejectedValue(new Error('down'))
  for (const _ of range(1, 60)) await push()
  transport.history.mockImplementation(history)
  await chat.loadHistory(1)
  expect(seqs()).toEqual(range(16, 65))
})

test('a resync that finds a fetch stalled has it repeated when it fails', async () => {
  const { chat, push, writeMany, seqs, transport } = await opened(2)
  writeMany(3)
  const stalled = delayAnswer(transport.history)
  void push()
  void chat.resync()
  await settle()
  await stalled.lose()
  expect(seqs()).toEqual(range(1, 6))
})

test('a first page that is older than the last resync is brought up to date', async () => {
  const { chat, writeMany, seqs, transport } = startStore()
  writeMany(2)
  const page = delayAnswer(transport.history)
  void chat.loadHistory(1)
  writeMany(3)
  await chat.resync()
  await page.arrive()
  expect(seqs()).toEqual(range(1, 5))
})

test('a conversation that is followed from its first message asks for nothing, also once its list is full', async () => {
  const { push, asked, seqs } = await opened(0)
  for (const _ of range(1, 402)) await push()
  expect([asked(), seqs()]).toEqual([[], range(3, 402)])
})

test('seqs that the server hides are asked for once', async () => {
  const { chat, push, hide, seqs, asked } = await opened(1)
  hide()
  await push()
  await chat.resync()
  expect([seqs(), asked().length]).toEqual([[1, 3], 1])
})

test('a resync brings the first messages of an open conversation, and none of an unopened one', async () => {
  const { chat, writeMany, seqs, server, transport } = await opened(0)
  server.rows.push(row(2, { last_seq: 5 }))
  writeMany(2)
  await chat.resync()
  expect([seqs(), transport.history.mock.calls.length]).toEqual([[1, 2], 1])
})

test('a repeated push changes its message in place', async () => {
  const { chat, push, asked, rowOf } = await opened(2)
  await push(message(2, { body: '改过' }))
  expect([chat.listOf(1).map(({ body }) => body), asked(), rowOf()!.unread]).toEqual([
    ['第 1 条', '改过'],
    [],
    2,
  ])
})

test('a revoked message stays revoked when an older page still shows it', async () => {
  const { chat, transport } = await opened(2)
  const page = delayAnswer(transport.history)
  void chat.loadHistory(1)
  await chat.revoke(1, message(2).id)
  await page.arrive()
  expect(chat.listOf(1).map(({ revoked_at }) => !!revoked_at)).toEqual([false, true])
  await expect(chat.revoke(1, 0)).rejects.toThrow('消息尚未发送成功，无法撤回')
})

test('a message that somebody withdraws leaves the list of conversations too', async () => {
  const { chat, server, rowOf } = await opened(1)
  chat.bumpConversation(1, message(1, { body: '密码' }))
  Object.assign(server.rows[0]!, { last_body: '' })
  chat.applyRevoked(1, message(1).id)
  await settle()
  expect(rowOf()!.last_body).toBe('')
})

test('the 51st list evicts the least recent one that nobody needs', async () => {
  const { chat, transport } = await opened(1)
  transport.send.mockRejectedValueOnce(new Error('down'))
  chat.enqueue(2, { body: '没发出去' })
  await settle()
  chat.openPreview(row(3))
  for (const id of range(3, 52)) chat.merge(id, [message(1)])
  expect(range(1, 52).filter((id) => !chat.messages.has(id))).toEqual([4, 5])
})

test('the history divider follows the last message from before this session', async () => {
  const { chat, screen } = await inThePast()
  const dividerAt = (second: number | null) => {
    screen.since = second && Date.parse(atSecond(second))
    return chat.historyDividerIndex(1)
  }
  expect([null, 100, 153, 599].map(dividerAt)).toEqual([-1, -1, 2, -1])
  await chat.loadHistory(1)
  expect(dividerAt(700)).toBe(50)
})

test("typing ends after five seconds, or with the typist's message", async () => {
  const { chat, push } = await opened(0)
  chat.applyTyping(1, PEER)
  chat.applyTyping(1, 3)
  vi.advanceTimersByTime(4000)
  chat.applyTyping(1, PEER)
  expect(chat.typingUsers(1)).toEqual([PEER, 3])
  vi.advanceTimersByTime(1000)
  expect(chat.typingUsers(1)).toEqual([PEER])
  await push()
  expect(chat.typingUsers(1)).toEqual([])
})

test("the steward's last twelve steps are kept, repeated ones once, until it has answered", async () => {
  const { chat, push, write } = await opened(0)
  const step = (id: number, doneLabel = `${id}`) =>
    chat.applyStewardToolStep(1, { id: `${id}`, tool: '', label: '', doneLabel, state: 'running' })
  const steps = () => chat.stewardToolSteps(1).map(({ id }) => Number(id))
  chat.applyTyping(1, 0)
  for (const id of range(1, 13)) step(id)
  step(5)
  step(14, '13')
  expect(steps()).toEqual([...range(2, 12), 14])
  await push(write({ sender_user_id: null, sender_is_steward: true }))
  expect([steps(), chat.typingUsers(1)]).toEqual([[], []])

  step(15)
  await push(write({ sender_user_id: PEER, sender_is_steward: true }))
  expect(steps()).toEqual([])
})
