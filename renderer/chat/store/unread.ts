import type { Conversation } from '@vostrala/api/records/chat'
import { countsAsServiceUnread } from '../model'
import type { MessageLists } from './message-lists'
import { signedInUserId, type ChatState } from './state'

export type Unread = ReturnType<typeof createUnread>

/** Calculates how many messages of a conversation are unread after the user has read up to a position. */
export function createUnread(state: ChatState, lists: MessageLists) {
  /** Returns the messages in memory that become read if the user has read up to `position`. */
  const passedBy = (row: Conversation, position: number) =>
    lists.listOf(row.id).filter(({ seq }) => seq > row.last_read_seq && seq <= position)

  function unreadAfterRead(row: Conversation, position: number): number {
    const beyond = Math.max(0, row.last_seq - position)
    if (row.kind !== 'club_service') return beyond
    const userId = signedInUserId()
    const read = passedBy(row, position).filter((message) => countsAsServiceUnread(row, userId, message))
    return Math.max(0, Math.min(row.unread - read.length, beyond))
  }

  /** Returns the row as read up to `position`, or unchanged if the user has read that far already. */
  const readUpTo = (row: Conversation, position: number): Conversation =>
    position > row.last_read_seq
      ? { ...row, last_read_seq: position, unread: unreadAfterRead(row, position) }
      : row

  const withPendingRead = (row: Conversation) => readUpTo(row, state.pendingReads.get(row.id) ?? 0)

  return { passedBy, unreadAfterRead, readUpTo, withPendingRead }
}
