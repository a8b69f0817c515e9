import type { ChatMessage, MessageHistoryPage, MessageHistoryQuery } from '@vostrala/api/records/chat'
import { findEffect } from '../../core/api/outcome'
import { lastMessageFields } from '../model'
import type { Gap, MessageLists } from './message-lists'
import { bySeq, highestSeq, isConfirmed, LIST_CAP, lowestSeq } from './message-order'
import { createRepeater } from './repeater'
import type { ChatState } from './state'

const PAGE = 50

const noLastMessage = {
  last_message_at: null,
  last_body: '',
  last_kind: '',
  last_sender_user_id: null,
  last_sender_is_steward: false,
}

export type History = ReturnType<typeof createHistory>

/**
 * Fetches the messages that a list lacks. Scrolling only extends a list at its ends, so gaps inside it are filled here.
 * `catchUp` searches the list for gaps each time, so it finds them whatever has caused them.
 */
export function createHistory(state: ChatState, lists: MessageLists) {
  const { newerPending, startReached, withoutPage, listOf, localMax } = lists

  const holds = (id: number, seq: number) => listOf(id).some((message) => message.seq === seq)
  /** Whether this message is older than the list. Scrolling up will load it. */
  const isAbove = (id: number, seq: number) => !withoutPage.has(id) && seq < lowestSeq(listOf(id))
  const previewOf = (id: number) =>
    state.previewConversation.value?.id === id ? state.previewConversation.value : null

  /** Returns a page in ascending order, or null if the store has been reset meanwhile. */
  async function fetchPage(id: number, query: MessageHistoryQuery): Promise<MessageHistoryPage | null> {
    const isCurrent = state.begin()
    const { items, last_seq } = await state.transport().history(id, query)
    if (!isCurrent()) return null
    const sorted = items.toSorted(bySeq)
    const stretch = [query.after_seq, ...sorted.map(({ seq }) => seq), query.before_seq]
    lists.noteUnbroken(
      id,
      stretch.filter((seq) => seq !== undefined),
    )
    return { items: sorted, last_seq }
  }

  function refreshPreview(id: number, page: MessageHistoryPage) {
    const preview = previewOf(id)
    if (!preview || page.last_seq < preview.last_seq) return
    const last = listOf(id).findLast((message) => isConfirmed(message) && !message.revoked_at)
    Object.assign(preview, last ? lastMessageFields(last) : noLastMessage, { last_seq: page.last_seq })
  }

  async function takeLatestPage(id: number): Promise<void> {
    const isCurrent = state.begin()
    const end = localMax(id)
    const wasWindow = newerPending.delete(id)
    const page = await fetchPage(id, { limit: PAGE }).catch((error) => {
      if (wasWindow && isCurrent() && holds(id, end)) newerPending.add(id)
      throw error
    })
    if (!page) return

    const { items } = page
    // If the list has moved on to later messages meanwhile, this page would leave a gap before them, so it is dropped.
    if (items.length > 0 && isAbove(id, highestSeq(items) + 1)) return
    if (items.length > 0) withoutPage.delete(id)
    const first = items[0]?.seq ?? Infinity
    const joins = holds(id, first - 1) && (lists.firstGap(id)?.after ?? Infinity) >= first - 1
    let kept = listOf(id)
    if (wasWindow || (items.length > 0 && !joins)) {
      kept = kept.filter((message) => !isConfirmed(message) || message.seq >= first)
      startReached.delete(id)
    }
    lists.merge(id, items, kept)
    refreshPreview(id, page)
  }

  /** Returns the first gap inside the list, or else the one between its end and the conversation's last message. */
  function nextGap(id: number): Gap | undefined {
    if (!lists.messages.has(id)) return
    const after = localMax(id)
    const last = (state.rowOf(id) ?? previewOf(id))?.last_seq ?? 0
    const behind = last > after && !newerPending.has(id)
    return lists.firstGap(id) ?? (behind ? { after, target: last + 1 } : undefined)
  }

  async function fetchIntoGap(id: number, { after, target }: Gap) {
    const missing = target - after - 1
    // A large gap isn't filled page by page. The list starts again with the latest page.
    if (after === 0 ? missing > PAGE : missing >= LIST_CAP) return takeLatestPage(id)
    const page = await fetchPage(id, { after_seq: after, limit: Math.min(PAGE, target - after) })
    if (!page || nextGap(id)?.after !== after) return
    withoutPage.delete(id)
    lists.merge(id, page.items)
  }

  /** Fills the gaps of a list. Never rejects: if a fetch fails, the next message or resync tries again. */
  const catchUp = createRepeater(state, async (id) => {
    const isCurrent = state.begin()
    let tried: Gap | undefined
    // If the same gap is found again, the server has no messages for it.
    for (let gap; isCurrent() && (gap = nextGap(id)) && gap.after !== tried?.after; tried = gap)
      await fetchIntoGap(id, gap)
  }).request

  async function loadHistory(id: number): Promise<void> {
    await takeLatestPage(id)
    // While the page was loading, messages may have been written, and a resync may have skipped this list.
    void catchUp(id)
  }

  async function loadOlder(id: number): Promise<boolean> {
    const lowest = lowestSeq(listOf(id))
    if (startReached.has(id) || lowest <= 1) return false
    const page = await fetchPage(id, { before_seq: lowest, limit: PAGE })
    // If the latest page has replaced the list meanwhile, this older page would leave a gap, so it is dropped.
    if (!page || !holds(id, lowest)) return false
    if (page.items.length === 0) startReached.add(id)
    withoutPage.delete(id)
    lists.merge(id, page.items)
    return page.items.length > 0
  }

  async function loadNewer(id: number): Promise<boolean> {
    if (!newerPending.has(id)) return false
    const after = localMax(id)
    const page = await fetchPage(id, { after_seq: after, limit: PAGE })
    if (!page || (after > 0 && !holds(id, after))) return false
    lists.merge(id, page.items)
    if (page.items.length < PAGE || localMax(id) >= page.last_seq) {
      newerPending.delete(id)
      // Messages that were pushed while this page was loading haven't been added, so `catchUp` fetches them.
      void catchUp(id)
    }
    return page.items.length > 0
  }

  /** Adds messages that don't arrive as a page: pushed messages, and the answer to a send. */
  function receive(id: number, incoming: readonly ChatMessage[]): Promise<void> {
    const end = localMax(id)
    if (end === 0) withoutPage.add(id)
    // If a message is sent again late, its stored copy may be older than the list. Only the local copy is removed then.
    const settled = incoming.filter(({ seq }) => isAbove(id, seq)).map(({ client_msg_id }) => client_msg_id)
    const near = incoming.filter(({ seq }) => !isAbove(id, seq))
    const kept = listOf(id).filter((held) => isConfirmed(held) || !settled.includes(held.client_msg_id))
    lists.merge(id, near, kept)
    // If the list ended in the past, it now ends with the user's new message, and `catchUp` fills the gap before it.
    if (localMax(id) > end) newerPending.delete(id)
    return catchUp(id)
  }

  /** Searches the latest messages for one that a request may have written although its answer got lost. */
  const findMessage = (id: number, isMeant: (message: ChatMessage) => unknown) =>
    findEffect(async () => {
      await takeLatestPage(id)
      return listOf(id).find(isMeant)
    })

  return {
    loadHistory,
    loadOlder,
    loadNewer,
    catchUp,
    receive,
    findMessage,
    missesMessages: (id: number) => nextGap(id) !== undefined,
  }
}
