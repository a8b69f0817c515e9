/*
 * Checks that the store's list of a conversation agrees with the server's log after long random
 * sequences of actions. `startRun` wraps the mocked transport so that requests, answers and pushes
 * become callbacks in `underWay`, and one seeded dice picks which is released next and whether it
 * is lost. The test checks the list after each step, then ends the losses, resyncs, retries failed
 * messages and scrolls through the conversation.
 */
import type { ChatMessage } from '@vostrala/api/records/chat'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ME, message } from '../model/records.fixture'
import { isConfirmed } from './message-order'
import { range, settle, startStore } from './server.fixture'

// Random runs, repeatable by their seed, of all that the user, the peer and the connection can do in a conversation.

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/**
 * All choices of a run draw on this one state in turn, so an added or moved draw changes
 * everything that follows it for the same seed.
 */
function createDice(seed: number) {
  let state = seed
  const chance = () => {
    state = (state + 0x9e3779b9) | 0
    const mixed = Math.imul(state ^ (state >>> 16), 0x21f0aaad)
    // `>>> 0` makes the number unsigned, so the result is at least 0 and below 1. A negative one
    // would give `oneOf` an index outside its list.
    return (Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97) >>> 0) / 2 ** 32
  }
  const below = (limit: number) => Math.floor(chance() * limit)
  return { chance, below, oneOf: <T>(list: readonly T[]) => list[below(list.length)]! }
}

/** A store with a simulated connection, on which every request, answer and push waits until `deliver` picks it. */
function startRun(seed: number) {
  const dice = createDice(seed)
  const store = startStore()
  const { chat, server, transport } = store
  const underWay: ((lost: boolean) => void)[] = []
  const link = { loss: dice.oneOf([0, 0.1, 0.4]), pushes: true }
  const hidesSome = dice.chance() < 0.25
  // Each body contains its index in this array, so bodies are unique and a doubled message can be
  // recognised by its text.
  const written: string[] = []
  if (dice.chance() < 0.3) server.rows[0]!.kind = 'club'

  const travel = () =>
    new Promise<void>((resolve, reject) =>
      underWay.push((lost) => (lost ? reject(new Error('lost')) : resolve())),
    )
  function announce(stored: ChatMessage) {
    if (!link.pushes) return
    for (const _ of range(1, dice.oneOf([1, 1, 1, 2])))
      underWay.push((lost) => {
        if (lost) return
        void chat.ensureConversation(1)
        void store.push(stored)
      })
  }
  function write(count: number) {
    for (const _ of range(1, count)) {
      if (hidesSome && dice.chance() < 0.1) store.hide()
      const stored = store.write({ created_at: new Date().toISOString() })
      // Larger batches aren't announced, so the store has to discover them through a fetch or
      // through the gap before a later message.
      if (count < 5) announce(stored)
    }
  }

  const keep = transport.send.getMockImplementation()!
  // This must be wrapped before the loop below, so that the push is queued between the two
  // journeys. If only the answer is lost, the message is still stored and announced.
  transport.send.mockImplementation(async (id, outgoing) => {
    const stored = await keep(id, outgoing)
    announce(stored)
    return stored
  })
  for (const mock of [transport.list, transport.history, transport.send, transport.read]) {
    const call = mock.getMockImplementation() as (...args: unknown[]) => Promise<never>
    mock.mockImplementation(async (...args: unknown[]) => {
      await travel()
      const answer = await call(...args)
      await travel()
      return answer
    })
  }

  /** Picks mostly the oldest or the newest, so that some answers arrive very late. */
  function deliver() {
    // -1 makes `splice` take the newest. If nothing is under way, `splice` returns an empty array
    // and the step does nothing.
    const at = dice.oneOf([0, -1, -1, dice.below(underWay.length)])
    underWay.splice(at, 1)[0]?.(dice.chance() < link.loss)
  }
  async function drain() {
    // An answer may cause further requests, so the queue is looked at again only after `settle`.
    for (await settle(); underWay.length > 0; await settle()) deliver()
  }
  async function finish(work: Promise<unknown>) {
    // A lost answer may reject `work`, which is allowed here. `work` itself isn't awaited, because
    // it can't end before `drain` delivers its answers.
    work.catch(() => {})
    await drain()
  }
  function retryFailed() {
    for (const { status, client_msg_id } of chat.listOf(1))
      if (status === 'failed') chat.retry(1, client_msg_id)
  }

  const actions: [weight: number, act: () => unknown][] = [
    [50, deliver],
    [2, drain],
    [8, () => write(1 + dice.below(3))],
    [2, () => write(dice.oneOf([20, 49, 50, 120, 380, 450]))],
    [5, () => chat.enqueue(1, { body: written[written.push(`我的 ${written.length}`) - 1] })],
    [1, retryFailed],
    [1, () => (link.pushes = !link.pushes)],
    [2, () => void chat.resync()],
    [0.5, () => void chat.loadConversations().catch(() => {})],
    [1, () => void chat.markRead(1).catch(() => {})],
    [2, () => void chat.loadHistory(1).catch(() => {})],
    [2, () => void chat.loadOlder(1).catch(() => {})],
    [2, () => void chat.loadNewer(1).catch(() => {})],
    // A reward is claimed: the server writes a message about it, which arrives with the answer to the claim.
    [0.5, () => chat.merge(1, [store.write({ created_at: new Date().toISOString() })])],
    [
      1,
      async function scrollFarBack() {
        // Ten pages of 50 exceed `LIST_CAP` (400), so in a long conversation the newest messages
        // are dropped and the list ends in the past.
        for (const _ of range(1, 10)) await finish(chat.loadOlder(1))
      },
    ],
    [
      0.7,
      function talkElsewhere() {
        chat.loadHistory(2).catch(() => {})
        // So many lists reach `MAX_LISTS`, which can push conversation 1 out of memory unless it
        // holds unsent messages.
        for (const id of range(3, 53)) chat.merge(id, [message(1)])
      },
    ],
  ]
  function act() {
    // The weights add up to 80.7. A draw of 0.64 gives about 51.6: `deliver` leaves 1.6, `drain`
    // takes it below 0 and is chosen.
    let left = dice.chance() * actions.reduce((sum, [weight]) => sum + weight, 0)
    return actions.find(([weight]) => (left -= weight) < 0)![1]()
  }

  write(dice.oneOf([0, 30, 600, 600]))
  return { ...store, link, written, act, drain, finish, retryFailed }
}

test.each(range(1, 40))('nothing is lost, doubled or out of order (run %i)', async (seed) => {
  const { chat, server, link, written, act, drain, finish, retryFailed, rowOf } = startRun(seed)
  const held = () =>
    chat
      .listOf(1)
      .filter(isConfirmed)
      .map(({ seq }) => seq)
  const mine = (list: ChatMessage[]) => list.filter(({ sender_user_id }) => sender_user_id === ME)
  const bodies = (list: ChatMessage[]) => mine(list).map(({ body }) => body)
  // Expected seqs come from the log instead of being counted up, so a number that the log lacks
  // isn't demanded from the list.
  const stretch = (from: number, to = Infinity) =>
    server.log.map(({ seq }) => seq).filter((seq) => seq >= from && seq <= to)

  // Runs have from 20 steps (seed 10) to 245 (seed 9).
  for (const _ of range(1, 20 + (seed % 10) * 25)) {
    await act()
    await vi.advanceTimersByTimeAsync(10)
    const shown = bodies(chat.listOf(1))
    expect(
      held().filter((seq, at, all) => seq <= all[at - 1]!),
      'order',
    ).toEqual([])
    expect(shown, 'doubled').toEqual([...new Set(shown)])
    // A message may have left the list through the cap, so it counts as kept if either the list or
    // the server has it.
    expect(new Set([...shown, ...bodies(server.log)]).size, 'lost').toBe(written.length)
    // If nothing gets lost, nothing is sent again, so the user's messages keep their order.
    if (link.loss === 0) expect(shown, 'own order').toEqual(written.filter((body) => shown.includes(body)))
  }

  // The connection comes back. This alone must bring everything up to date.
  await drain()
  link.loss = 0
  await finish(chat.resync())
  const last = server.log.at(-1)?.seq ?? 0
  expect(rowOf()!.last_seq, 'row').toBe(last)
  // A list that ends in the past only has to be complete up to its own end.
  if (held().length > 0)
    expect(held(), 'after resync').toEqual(stretch(held()[0]!, chat.hasNewer(1) ? held().at(-1) : last))

  retryFailed()
  await drain()
  // Sorted arrays, unlike sets, also reveal a message that a retry has stored twice. Their order
  // is ignored, since a retry may store a message late.
  expect(bodies(server.log).sort(), 'stored').toEqual(written.toSorted())
  expect(
    chat.listOf(1).filter(({ status }) => status),
    'unsent',
  ).toEqual([])

  // Scrolling reaches every message.
  if (!chat.messages.has(1)) await finish(chat.loadHistory(1))
  // Seqs are collected after each page, because the cap removes messages at one end while
  // scrolling adds them at the other.
  const seen = new Set(held())
  for (const load of [chat.loadNewer, chat.loadOlder])
    for (let more = true; more;) {
      await finish(load(1).then((came) => (more = came)))
      for (const seq of held()) seen.add(seq)
    }
  expect(
    [...seen].sort((a, b) => a - b),
    'scrolled',
  ).toEqual(stretch(1))
})
