/*
 * Fills the gaps in chat replies, so that screens can read lists and payloads without checking for
 * null. The larger readers pass each message they contain through `readMessage`.
 */
import type {
  ChatMessage,
  ConversationListResult,
  MessageHistoryPage,
  SentMessage,
} from '@vostrala/api/records/chat'
import type { Sent } from '@vostrala/api/records/page'
import { withLists } from './lists'

// These replies come over HTTP and over the socket. Pushes contain messages, too, and are read with `readMessage`.

export const readMessage = (message: Sent<ChatMessage>): ChatMessage => ({
  ...withLists(message, 'mentions'),
  payload: message.payload ?? {},
})

/**
 * The message fields are spread last, so that the filled ones replace the raw ones.
 */
export const readSentMessage = (reply: Sent<SentMessage>): SentMessage => ({
  ...reply,
  ...readMessage(reply),
  checkin_reply: reply.checkin_reply && readMessage(reply.checkin_reply),
  checkin_greeting: reply.checkin_greeting && readMessage(reply.checkin_greeting),
  checkin_rewards: (reply.checkin_rewards ?? []).map(readMessage),
})

/**
 * An empty reply becomes an empty page with `last_seq` 0.
 */
export const readHistory = ({ items, last_seq }: Partial<MessageHistoryPage>): MessageHistoryPage => ({
  items: (items ?? []).map(readMessage),
  last_seq: last_seq ?? 0,
})

/**
 * `service_conversation_ids` stays undefined if the server leaves it out.
 */
export const readConversationList = (reply: Partial<ConversationListResult>): ConversationListResult => ({
  items: reply.items ?? [],
  cursor: reply.cursor ?? '',
  service_conversation_ids: reply.service_conversation_ids,
})
