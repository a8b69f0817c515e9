import type { ChatMessage } from '@vostrala/api/records/chat'
import { shallowReactive } from 'vue'
import {
  capMessages,
  createdAt,
  highestSeq,
  isConfirmed,
  lowestSeq,
  orderMessages,
  upsertMessages,
} from './message-order'
import type { ChatState } from './state'

const MAX_LISTS = 50
const MAX_REVOKED = 800
const none: ChatMessage[] = []

/** Messages after `after` and before `target` are missing from a list. */
export interface Gap {
  after: number
  target: number
}

export type MessageLists = ReturnType<typeof createMessageLists>

/**
 * The messages in memory. A change replaces the list and the changed messages, but keeps all other messages. Because of
 * this, they needn't be reactive, and a view only redraws the rows that have changed.
 */
export function createMessageLists(
  state: ChatState,
  dividerTime: () => number | null,
  isInUse: (id: number) => boolean,
) {
  /** By conversation id, the least recently changed first. */
  const messages = shallowReactive(new Map<number, ChatMessage[]>())
  /** Conversations whose list ends in the past after scrolling far back. The server has newer messages. */
  const newerPending = shallowReactive(new Set<number>())
  const startReached = new Set<number>()
  /** Conversations whose list began with a pushed or sent message. The messages before it haven't been fetched yet. */
  const withoutPage = new Set<number>()
  /** Some messages are hidden from the user and never arrive. Maps the seq before them to the seq after them. */
  const jumps = new Map<number, Map<number, number>>()
  const everything = [messages, newerPending, startReached, withoutPage, jumps]
  state.onReset(() => everything.forEach((held) => held.clear()))

  const listOf = (id: number) => messages.get(id) ?? none
  const forget = (id: number) => everything.forEach((held) => held.delete(id))

  function store(id: number, list: ChatMessage[]) {
    messages.delete(id)
    messages.set(id, list)
    for (const [other, held] of messages) {
      if (messages.size <= MAX_LISTS) break
      const needed = other === id || other === state.previewConversation.value?.id || isInUse(other)
      if (!needed && held.every(isConfirmed)) forget(other)
    }
  }

  /** Notes that the server has no messages between these seqs, which are in ascending order. */
  function noteUnbroken(id: number, seqs: number[]) {
    for (const [at, seq] of seqs.entries()) {
      const next = seqs[at + 1] ?? 0
      if (next > seq + 1) jumps.set(id, (jumps.get(id) ?? new Map()).set(seq, next))
    }
  }

  function firstGap(id: number): Gap | undefined {
    let after = withoutPage.has(id) ? 0 : lowestSeq(listOf(id))
    for (const { seq } of listOf(id).filter(isConfirmed)) {
      if (seq > (jumps.get(id)?.get(after) ?? after + 1)) return { after, target: seq }
      after = seq
    }
  }

  /** Adds messages to a list. `kept` are the present messages that stay in it. */
  function merge(id: number, incoming: readonly ChatMessage[], kept: readonly ChatMessage[] = listOf(id)) {
    const lowest = lowestSeq(kept)
    const olderPage = incoming.length > 0 && incoming.every(({ seq }) => seq >= 1 && seq < lowest)
    const checked = incoming.map((message) => {
      const revokedAt = state.revoked.get(message.id)
      return revokedAt ? { ...message, revoked_at: revokedAt } : message
    })
    const all = orderMessages(upsertMessages(kept, checked))
    const capped = capMessages(all, olderPage ? 'oldest' : 'newest')
    if (capped.length < all.length) {
      if (olderPage) newerPending.add(id)
      else for (const marks of [startReached, withoutPage]) marks.delete(id)
    }
    store(id, capped)
  }

  function patch(id: number, isMeant: (message: ChatMessage) => boolean, fields: Partial<ChatMessage>) {
    const list = listOf(id)
    const at = list.findIndex(isMeant)
    if (at >= 0) store(id, list.with(at, { ...list[at]!, ...fields }))
  }

  function markRevoked(id: number, messageId: number) {
    const now = new Date().toISOString()
    state.revoked.set(messageId, now)
    if (state.revoked.size > MAX_REVOKED) state.revoked.delete(state.revoked.keys().next().value!)
    patch(id, (message) => message.id === messageId, { revoked_at: now })
  }

  /** Returns the index of this online session's first message, above which the divider is shown, or -1. */
  function historyDividerIndex(id: number): number {
    const since = dividerTime()
    if (since === null) return -1
    const list = listOf(id)
    const last = list.findLastIndex((message) => isConfirmed(message) && createdAt(message) < since)
    // If newer messages aren't loaded yet, they may also be from before this session. No divider is shown then.
    if (last < 0 || (newerPending.has(id) && !list.slice(last + 1).some(isConfirmed))) return -1
    return last + 1
  }

  return {
    messages,
    newerPending,
    startReached,
    withoutPage,
    listOf,
    localMax: (id: number) => highestSeq(listOf(id)),
    hasNewer: (id: number) => newerPending.has(id),
    historyDividerIndex,
    noteUnbroken,
    firstGap,
    merge,
    patch,
    markRevoked,
    forget,
  }
}
