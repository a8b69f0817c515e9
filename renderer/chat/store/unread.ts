import type { Conversation } from '@vostrala/api/records/chat'
import { countsAsServiceUnread } from '../model'
import type { MessageLists } from './message-lists'
import { signedInUserId, type ChatState } from './state'

export type Unread = ReturnType<typeof createUnread>

/** What a read position means for a row's unread number. */
export function createUnread(state: ChatState, lists: MessageLists) {
  /** The messages in memory that reading up to the position passes. */
  const passedBy = (row: Conversation, position: number) =>
    lists.listOf(row.id).filter(({ seq }) => seq > row.last_read_seq && seq <= position)

  function unreadAfterRead(row: Conversation, position: number): number {
    const beyond = Math.max(0, row.last_seq - position)
    if (row.kind !== 'club_service') return beyond
    const userId = signedInUserId()
    const read = passedBy(row, position).filter((message) => countsAsServiceUnread(row, userId, message))
    return Math.max(0, Math.min(row.unread - read.length, beyond))
  }

  /** The row once it is read at least up to the position. */
  const readUpTo = (row: Conversation, position: number): Conversation =>
    position > row.last_read_seq
      ? { ...row, last_read_seq: position, unread: unreadAfterRead(row, position) }
      : row

  const withPendingRead = (row: Conversation) => readUpTo(row, state.pendingReads.get(row.id) ?? 0)

  return { passedBy, unreadAfterRead, readUpTo, withPendingRead }
}
