import type { ChatMessage, Conversation, MessageHistoryQuery } from '@vostrala/api/records/chat'
import { vi } from 'vitest'
import type { ChatCache } from '../../../bridge'
import { ME, message, row, signIn } from '../model/records.fixture'
import { createChatStore } from './chat-store'
import type { ChatTransport } from './transport'

export const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => from + at)

/** Runs everything that doesn't wait for a timer. */
export const settle = () => vi.advanceTimersByTimeAsync(0)

/** The server handles the mock's next call at once, but the test decides when its answer arrives or gets lost. */
export function delayAnswer<Args extends unknown[], T>(mock: {
  getMockImplementation(): ((...args: Args) => Promise<T>) | undefined
  mockImplementationOnce(call: (...args: Args) => Promise<T>): unknown
}) {
  const call = mock.getMockImplementation()!
  let open!: (lost: boolean) => void
  const gate = new Promise<boolean>((resolve) => (open = resolve))
  mock.mockImplementationOnce(async (...args) => {
    const answer = await call(...args)
    if (await gate) throw new Error('连接已断开，请重试')
    return answer
  })
  const end = (lost: boolean) => async () => {
    open(lost)
    await settle()
  }
  return { arrive: end(false), lose: end(true) }
}

/** The store of a signed-in user, with a small fake server. All messages of the server belong to conversation 1. */
export function startStore(rows: Conversation[] = [row(1)], cached: ChatCache | null = null) {
  signIn()
  const server = { rows, granted: undefined as number[] | undefined, log: [] as ChatMessage[] }
  let lastSeq = 0

  /** Stores a message without telling the client. */
  function write(fields: Partial<ChatMessage> = {}) {
    const written = message(++lastSeq, fields)
    server.log.push(written)
    const first = server.rows.find(({ id }) => id === 1)
    if (first) Object.assign(first, { last_seq: written.seq, unread: written.seq - first.last_read_seq })
    return written
  }

  function page({ after_seq: after, before_seq: before = Infinity, limit = 50 }: MessageHistoryQuery) {
    const within = server.log.filter(({ seq }) => seq > (after ?? 0) && seq < before)
    return after === undefined ? within.slice(-limit) : within.slice(0, limit)
  }

  const transport = {
    list: vi.fn<ChatTransport['list']>(async (_cursor, only) => ({
      items: structuredClone(server.rows.filter(({ id }) => only === undefined || id === only)),
      cursor: 'fresh',
      service_conversation_ids: server.granted,
    })),
    // The server's pages may have any order, so this one is reversed.
    history: vi.fn<ChatTransport['history']>(async (_id, query) => ({
      items: page(query).toReversed(),
      last_seq: lastSeq,
    })),
    send: vi.fn<ChatTransport['send']>(async (_id, sent) => ({
      ...(server.log.find(({ client_msg_id }) => client_msg_id === sent.client_msg_id) ??
        write({ body: '', ...sent, sender_user_id: ME, created_at: new Date().toISOString() })),
      checkin_rewards: [],
    })),
    read: vi.fn<ChatTransport['read']>(async () => {}),
    revoke: vi.fn<ChatTransport['revoke']>(async () => {}),
  }
  const cache = { load: vi.fn(async () => cached), save: vi.fn<(cache: ChatCache) => void>() }
  const screen = { since: null as number | null }
  const chat = createChatStore(
    () => transport,
    cache,
    () => screen.since,
  )

  function push(pushed = write(), id = 1) {
    chat.bumpConversation(id, pushed)
    return chat.applyPush(id, pushed)
  }

  return {
    chat,
    server,
    transport,
    cache,
    screen,
    write,
    /** Adds a message that this user may not see, so its seq never arrives. */
    hide: () => void ++lastSeq,
    writeMany: (count: number) => range(1, count).forEach(() => write()),
    push,
    seqs: () => chat.listOf(1).map(({ seq }) => seq),
    ids: () => chat.conversations.value.map(({ id }) => id),
    rowOf: (wanted = 1) => chat.conversations.value.find(({ id }) => id === wanted),
  }
}
