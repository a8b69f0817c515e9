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

/** Messages after `after` and before `target` may be missing from a list. */
export interface Gap {
  after: number
  target: number
}

export type MessageLists = ReturnType<typeof createMessageLists>

/**
 * The messages in memory. A change replaces the list and the messages concerned and leaves the others as they are, so
 * nothing inside needs to be reactive and a view redraws only the rows that changed.
 */
export function createMessageLists(
  state: ChatState,
  dividerTime: () => number | null,
  isInUse: (id: number) => boolean,
) {
  /** The least recently changed first. */
  const messages = shallowReactive(new Map<number, ChatMessage[]>())
  /** Windows into the past: the server has newer messages than these lists. */
  const newerPending = shallowReactive(new Set<number>())
  const startReached = new Set<number>()
  const gaps = new Map<number, Gap>()
  const everything = [messages, newerPending, startReached, gaps]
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

  /** A window ends before a gap that is still open; paging forward then fills that too. */
  function asWindow(id: number, list: ChatMessage[]) {
    const end = gaps.get(id)?.after ?? Infinity
    newerPending.add(id)
    gaps.delete(id)
    return list.filter(({ seq }) => seq <= end)
  }

  /** `kept` is what stays of the present list. */
  function merge(id: number, incoming: readonly ChatMessage[], kept: readonly ChatMessage[] = listOf(id)) {
    const lowest = lowestSeq(kept)
    const olderPage = incoming.length > 0 && incoming.every(({ seq }) => seq >= 1 && seq < lowest)
    const checked = incoming.map((message) => {
      const revokedAt = state.revoked.get(message.id)
      return revokedAt ? { ...message, revoked_at: revokedAt } : message
    })
    const all = orderMessages(upsertMessages(kept, checked))
    const capped = capMessages(all, olderPage ? 'oldest' : 'newest')
    const overflowed = capped.length < all.length
    if (overflowed && !olderPage) startReached.delete(id)
    store(id, overflowed && olderPage ? asWindow(id, capped) : capped)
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

  /** Where the messages of this online session begin; -1 for no divider. */
  function historyDividerIndex(id: number): number {
    const since = dividerTime()
    if (since === null) return -1
    const list = listOf(id)
    const last = list.findLastIndex((message) => isConfirmed(message) && createdAt(message) < since)
    // At the end of a window into the past, more history may follow.
    if (last < 0 || (newerPending.has(id) && !list.slice(last + 1).some(isConfirmed))) return -1
    return last + 1
  }

  return {
    messages,
    newerPending,
    startReached,
    gaps,
    listOf,
    localMax: (id: number) => highestSeq(listOf(id)),
    hasNewer: (id: number) => newerPending.has(id),
    historyDividerIndex,
    merge,
    patch,
    markRevoked,
    forget,
  }
}
