import type { ChatMessage, MessageHistoryPage } from '@vostrala/api/records/chat'
import { lastMessageFields } from '../model'
import type { Gap, MessageLists } from './message-lists'
import { bySeq, highestSeq, isConfirmed, LIST_CAP, lowestSeq } from './message-order'
import type { ChatState } from './state'

const PAGE = 50

const noLastMessage = {
  last_message_at: null,
  last_body: '',
  last_kind: '',
  last_sender_user_id: null,
  last_sender_is_steward: false,
}

const isClosed = ({ after, target }: Gap) => target <= after + 1

export type History = ReturnType<typeof createHistory>

/**
 * Fetches what a list lacks. Scrolling only extends a list at its ends, so a list is one unbroken stretch of its
 * conversation, or its gap is on record until it has been filled.
 */
export function createHistory(state: ChatState, lists: MessageLists) {
  const { newerPending, startReached, gaps, listOf, localMax } = lists
  const filling = new Map<number, Promise<void>>()
  state.onReset(() => filling.clear())

  const holds = (id: number, seq: number) => listOf(id).some((message) => message.seq === seq)

  function refreshPreview(id: number, page: MessageHistoryPage) {
    const preview = state.previewConversation.value
    if (preview?.id !== id || page.last_seq < preview.last_seq) return
    const last = listOf(id).findLast((message) => isConfirmed(message) && !message.revoked_at)
    Object.assign(preview, last ? lastMessageFields(last) : noLastMessage, { last_seq: page.last_seq })
  }

  async function loadHistory(id: number): Promise<void> {
    const isCurrent = state.begin()
    const wasWindow = newerPending.delete(id)
    let page: MessageHistoryPage
    try {
      page = await state.transport().history(id, { limit: PAGE })
    } catch (error) {
      if (wasWindow && isCurrent()) newerPending.add(id)
      throw error
    }
    if (!isCurrent()) return

    const items = page.items.toSorted(bySeq)
    const first = items[0]?.seq ?? Infinity
    const gap = gaps.get(id)
    const joins = holds(id, first - 1) && (!gap || gap.after >= first - 1)
    let kept = listOf(id)
    if (wasWindow || (items.length > 0 && !joins)) {
      kept = kept.filter((message) => !isConfirmed(message) || message.seq >= first)
      startReached.delete(id)
    }
    lists.merge(id, items, kept)
    if (gap) gap.after = Math.max(gap.after, highestSeq(items), page.last_seq)
    if (gap && isClosed(gap)) gaps.delete(id)
    refreshPreview(id, page)
  }

  async function loadOlder(id: number): Promise<boolean> {
    const lowest = lowestSeq(listOf(id))
    if (startReached.has(id) || lowest <= 1) return false
    const isCurrent = state.begin()
    const { items } = await state.transport().history(id, { before_seq: lowest, limit: PAGE })
    // The list may have moved on to the latest page meanwhile, and this one would hang loose above it.
    if (!isCurrent() || !holds(id, lowest)) return false
    if (items.length === 0) startReached.add(id)
    lists.merge(id, items)
    return items.length > 0
  }

  async function loadNewer(id: number): Promise<boolean> {
    if (!newerPending.has(id)) return false
    const isCurrent = state.begin()
    const after = localMax(id)
    const { items, last_seq } = await state.transport().history(id, { after_seq: after, limit: PAGE })
    if (!isCurrent() || (after > 0 && !holds(id, after))) return false
    lists.merge(id, items)
    if (items.length < PAGE || localMax(id) >= last_seq) {
      newerPending.delete(id)
      // What was pushed while this page was on its way has not been appended.
      void fillGap(id, localMax(id), (state.rowOf(id)?.last_seq ?? 0) + 1)
    }
    return items.length > 0
  }

  async function fetchIntoGap(id: number, gap: Gap, isCurrent: () => boolean) {
    const { after, target } = gap
    const missing = target - after - 1
    const adjoins = after === 0 ? lowestSeq(listOf(id)) <= target : holds(id, after)
    // The latest page takes the place of a gap that is not worth paging through.
    if (!adjoins || (after === 0 ? missing > PAGE : missing >= LIST_CAP)) {
      await loadHistory(id)
      gap.after = Math.max(gap.after, target - 1)
      return
    }
    const limit = Math.min(PAGE, target - after)
    const { items } = await state.transport().history(id, { after_seq: after, limit })
    if (!isCurrent() || gaps.get(id) !== gap || gap.after !== after) return
    lists.merge(id, items)
    // Seqs that this user may not see never come: a short page ends the search.
    gap.after = Math.max(...items.map(({ seq }) => seq), items.length < limit ? target - 1 : after + 1)
  }

  async function fillRecordedGap(id: number) {
    const isCurrent = state.begin()
    try {
      for (let gap; isCurrent() && (gap = gaps.get(id));) {
        await fetchIntoGap(id, gap, isCurrent)
        if (gaps.get(id) === gap && isClosed(gap)) gaps.delete(id)
      }
    } catch {
      // The gap stays on record for the next message or resync.
    } finally {
      if (isCurrent()) filling.delete(id)
    }
  }

  /** Fetches the messages between two seqs, and those of an earlier gap that is still open. Never fails. */
  async function fillGap(id: number, after: number, target: number): Promise<void> {
    const open = gaps.get(id)
    if (!isClosed({ after, target })) {
      if (open) open.target = Math.max(open.target, target)
      else gaps.set(id, { after, target })
    }
    if (gaps.has(id) && !filling.has(id)) filling.set(id, fillRecordedGap(id))
    await filling.get(id)
  }

  /** Takes in messages that came by themselves, not as a page: pushed ones, and the answer to a send. */
  function receive(id: number, incoming: readonly ChatMessage[]): Promise<void> {
    const list = listOf(id)
    const held = highestSeq(list)
    // A send that is repeated long after its answer was lost lies far above the list; scrolling will bring it.
    const isFarAbove = ({ seq }: ChatMessage) => seq < lowestSeq(list) - 1
    const settled = incoming.filter(isFarAbove).map(({ client_msg_id }) => client_msg_id)
    const near = incoming.filter((message) => !isFarAbove(message)).sort(bySeq)
    const kept = list.filter((message) => isConfirmed(message) || !settled.includes(message.client_msg_id))
    if (settled.length > 0) startReached.delete(id)
    lists.merge(id, near, kept)

    const fresh = near.filter(({ seq }) => seq > held)
    const newest = highestSeq(fresh)
    // The user has written from a window into the past: the list follows them to the present.
    if (newest > 0) newerPending.delete(id)
    return fillGap(id, held, newest - held > fresh.length ? newest : 0)
  }

  return { loadHistory, loadOlder, loadNewer, fillGap, receive }
}
