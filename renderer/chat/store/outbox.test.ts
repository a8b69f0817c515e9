import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { refreshResources } from '../../core/data'
import { NoAnswerError } from '../../core/request'
import { SocketError } from '../../core/socket'
import { ME } from '../model/records.fixture'
import { delayAnswer, range, settle, startStore } from './server.fixture'

vi.mock('../../core/data/refresh', { spy: true })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

async function opened() {
  const store = startStore()
  await store.chat.loadConversations()
  await store.chat.loadHistory(1)
  const list = () => store.chat.listOf(1)
  return {
    ...store,
    shown: () =>
      list().map(({ body, kind, seq, status, error }) => `${body || kind} ${error ?? status ?? seq}`),
    retryFailed() {
      for (const { status, client_msg_id } of list())
        if (status === 'failed') store.chat.retry(1, client_msg_id)
      return settle()
    },
  }
}

test('messages show at once and go out one at a time, in order', async () => {
  const { chat, transport, shown, rowOf } = await opened()
  const first = delayAnswer(transport.send)
  chat.enqueue(1, { body: '一' })
  chat.enqueue(1, { body: '二' })
  await settle()
  expect([shown(), transport.send.mock.calls.length]).toEqual([['一 pending', '二 pending'], 1])
  await first.arrive()
  expect(shown()).toEqual(['一 1', '二 2'])
  expect(rowOf()).toMatchObject({ last_body: '二', last_seq: 2, unread: 0 })
})

test('a queued message stays below the one before it, which the server dates later', async () => {
  const { chat, transport, write, push, shown } = await opened()
  transport.send.mockReturnValue(new Promise(() => {}))
  chat.enqueue(1, { body: '一', client_msg_id: 'first' })
  chat.enqueue(1, { body: '二' })
  vi.advanceTimersByTime(500)
  await push(
    write({ body: '一', client_msg_id: 'first', sender_user_id: ME, created_at: new Date().toISOString() }),
  )
  expect(shown()).toEqual(['一 1', '二 pending'])
})

test.each([
  [new SocketError('invalid', '参数错误', { kind: '', body: '太长了' }), '太长了'],
  [new Error('连接不可用'), '连接不可用'],
  [new Error(''), '发送失败'],
])('a send that fails with %s says so, holds up nothing and can be repeated', async (error, text) => {
  const { chat, transport, shown, retryFailed } = await opened()
  transport.send.mockRejectedValueOnce(error)
  chat.enqueue(1, { kind: 'sticker', payload: { pack: 'team', id: 2 } })
  chat.enqueue(1, { body: '二' })
  await settle()
  expect(shown().sort()).toEqual([`sticker ${text}`, '二 1'])
  await retryFailed()
  expect(shown()).toEqual(['二 1', 'sticker 2'])
  expect(transport.send.mock.calls[2]).toEqual(transport.send.mock.calls[0])
})

test('a message that its push has confirmed does not fail with its lost answer', async () => {
  const { chat, transport, server, push, shown } = await opened()
  const answer = delayAnswer(transport.send)
  chat.enqueue(1, { body: '一' })
  await push(server.log[0])
  await answer.lose()
  expect(shown()).toEqual(['一 1'])
})

test.each([
  ['has reached the server', true, ['一 1', '二 2']],
  ['has not', false, ['一 服务端没有及时响应，请重试', '二 1']],
])(
  'a message without an answer that %s is looked for before the next one goes out',
  async (_case, stored, outcome) => {
    const { chat, transport, shown } = await opened()
    const send = transport.send.getMockImplementation()!
    transport.send.mockImplementationOnce(async (id, outgoing) => {
      if (stored) await send(id, outgoing)
      throw new NoAnswerError()
    })
    chat.enqueue(1, { body: '一' })
    chat.enqueue(1, { body: '二' })
    await vi.advanceTimersByTimeAsync(3000)
    expect(shown().sort()).toEqual(outcome)
  },
)

test('the answer to a send brings what others wrote before it unheard', async () => {
  const { chat, writeMany, seqs } = await opened()
  writeMany(3)
  chat.enqueue(1, { body: '四' })
  await settle()
  expect(seqs()).toEqual([1, 2, 3, 4])
})

test('a send repeated long after it was stored leaves no stray message above the list', async () => {
  const { chat, transport, writeMany, seqs, retryFailed } = await opened()
  const answer = delayAnswer(transport.send)
  chat.enqueue(1, { body: '一' })
  await answer.lose()
  writeMany(99)
  await chat.loadHistory(1)
  await retryFailed()
  expect(seqs()).toEqual(range(51, 100))
})

test('a picture is uploaded first; when it is held back, the same upload is asked about again', async () => {
  const { chat, shown, retryFailed } = await opened()
  const upload = vi.spyOn(api, 'uploadMessageImage')
  upload
    .mockResolvedValueOnce({ id: 'a', status: 'review' })
    .mockResolvedValueOnce({ id: 'a', status: 'ready' })
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:preview')
  const release = vi.spyOn(URL, 'revokeObjectURL')
  chat.enqueueImage(1, new File(['x'], 'x.png'))
  await settle()
  expect([shown(), chat.listOf(1)[0]!.local_image_url]).toEqual([['image 图片发送失败'], 'blob:preview'])
  expect(release).not.toHaveBeenCalled()

  await retryFailed()
  expect(upload.mock.calls[1]).toEqual(upload.mock.calls[0])
  expect(chat.listOf(1)).toMatchObject([{ seq: 1, image_id: 'a' }])
  expect(chat.listOf(1)[0]).not.toHaveProperty('local_image_url')
  expect(release).toHaveBeenCalledWith('blob:preview')
})

test('a check-in brings its replies, also under another client id, and renews what it changed', async () => {
  const { chat, transport, write, shown, rowOf } = await opened()
  const said = (kind: string) => write({ kind, body: '', sender_user_id: null })
  transport.send.mockResolvedValueOnce({
    ...write({ kind: 'checkin', body: '', sender_user_id: ME, client_msg_id: 'earlier' }),
    checkin_reply: said('checkin_result'),
    checkin_rewards: [said('checkin_reward')],
  })
  chat.enqueue(1, { kind: 'checkin', payload: { expected_day: '2026-01-01' } })
  await settle()
  expect(shown()).toEqual(['checkin 1', 'checkin_result 2', 'checkin_reward 3'])
  expect(rowOf()).toMatchObject({ last_kind: 'checkin_reward', unread: 0 })
  expect(refreshResources).toHaveBeenCalledWith(expect.arrayContaining(['club-checkin', 'ticket-status']))
})

test('what the last account had queued is neither sent nor shown', async () => {
  const { chat, transport } = await opened()
  const answer = delayAnswer(transport.send)
  chat.enqueue(1, { body: '一' })
  chat.enqueue(1, { body: '二' })
  chat.reset()
  await answer.arrive()
  expect([chat.messages.size, transport.send.mock.calls.length]).toEqual([0, 1])
})
