import type {
  ConversationListResult,
  MessageHistoryPage,
  MessageHistoryQuery,
  OutgoingMessage,
  SentMessage,
} from '@vostrala/api/records/chat'
import { api } from '../../core/api'
import { readConversationList, readHistory, readSentMessage } from '../../core/api/chat-replies'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { socketReady, socketRequest } from '../../core/socket'

/** How the store reaches the server. */
export interface ChatTransport {
  list(cursor?: string, conversationId?: number, knownServiceIds?: string): Promise<ConversationListResult>
  history(conversationId: number, query: MessageHistoryQuery): Promise<MessageHistoryPage>
  send(conversationId: number, message: OutgoingMessage): Promise<SentMessage>
  read(conversationId: number, seq: number): Promise<void>
  revoke(messageId: number): Promise<void>
}

const httpTransport: ChatTransport = {
  list: (cursor, id, knownServiceIds) => api.listConversations(cursor, id, knownServiceIds),
  history: (id, query) => api.listMessages(id, query),
  send: (id, message) => api.sendMessage(id, message),
  read: (id, seq) => api.readConversation(id, seq),
  revoke: (messageId) => api.revokeMessage(messageId),
}

/** A socket that has lost an answer may be dead, so it isn't used for this time. Its heartbeat finds out by then. */
const DISTRUST_MS = 90_000
let distrustedUntil = 0

/** Repeats a request over HTTP if its answer gets lost. This must be safe: messages have a client id for that. */
const reliably =
  <Args extends unknown[], T>(
    bySocket: (...args: Args) => Promise<T>,
    byHttp: (...args: Args) => Promise<T>,
  ) =>
  async (...args: Args): Promise<T> => {
    try {
      return await bySocket(...args)
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error
      if (socketReady.value) distrustedUntil = Date.now() + DISTRUST_MS
      return byHttp(...args)
    }
  }

const listBySocket = reliably(async (cursor?: string, _id?: number, knownServiceIds?: string) => {
  const query = { since: cursor, known_service_conversation_ids: knownServiceIds }
  return readConversationList(await socketRequest('act.conv.list', query))
}, httpTransport.list)

const socketTransport: ChatTransport = {
  // The socket can only load the whole list.
  list: (cursor, id, knownServiceIds) =>
    (id === undefined ? listBySocket : httpTransport.list)(cursor, id, knownServiceIds),
  history: reliably(
    async (id, query) =>
      readHistory(await socketRequest('act.conv.history', { conversation_id: id, ...query })),
    httpTransport.history,
  ),
  send: reliably(
    async (id, message) =>
      readSentMessage(await socketRequest('act.message.send', { conversation_id: id, ...message })),
    httpTransport.send,
  ),
  read: reliably(
    (id, seq) => socketRequest('act.conv.read', { conversation_id: id, seq }),
    httpTransport.read,
  ),
  revoke: (messageId) => socketRequest('act.message.revoke', { message_id: messageId }),
}

export const currentTransport = (): ChatTransport =>
  socketReady.value && Date.now() >= distrustedUntil ? socketTransport : httpTransport
