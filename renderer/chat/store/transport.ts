import type {
  ConversationListResult,
  MessageHistoryPage,
  MessageHistoryQuery,
  OutgoingMessage,
  SentMessage,
} from '@vostrala/api/records/chat'
import { api } from '../../core/api'
import { readConversationList, readHistory, readSentMessage } from '../../core/api/chat-replies'
import { inTime } from '../../core/request'
import { socketReady, socketRequest } from '../../core/socket'

/** How the store reaches the server. */
export interface ChatTransport {
  list(cursor?: string, conversationId?: number, knownServiceIds?: string): Promise<ConversationListResult>
  history(conversationId: number, query: MessageHistoryQuery): Promise<MessageHistoryPage>
  send(conversationId: number, message: OutgoingMessage): Promise<SentMessage>
  read(conversationId: number, seq: number): Promise<void>
  revoke(messageId: number): Promise<void>
}

const HTTP_LIMIT_MS = 30_000

/** Sends go one at a time: a request that stalls would hold up every later message of its conversation for ever. */
const limited = <T>(request: Promise<T>) => inTime(request, HTTP_LIMIT_MS)

const httpTransport: ChatTransport = {
  list: (cursor, id, knownServiceIds) => limited(api.listConversations(cursor, id, knownServiceIds)),
  history: (id, query) => limited(api.listMessages(id, query)),
  send: (id, message) => limited(api.sendMessage(id, message)),
  read: (id, seq) => limited(api.readConversation(id, seq)),
  revoke: (messageId) => limited(api.revokeMessage(messageId)),
}

const socketTransport: ChatTransport = {
  async list(cursor, id, knownServiceIds) {
    // The socket only knows the whole list.
    if (id !== undefined) return httpTransport.list(cursor, id, knownServiceIds)
    const query = { since: cursor, known_service_conversation_ids: knownServiceIds }
    return readConversationList(await socketRequest('act.conv.list', query))
  },
  async history(id, query) {
    return readHistory(await socketRequest('act.conv.history', { conversation_id: id, ...query }))
  },
  send: async (id, message) =>
    readSentMessage(await socketRequest('act.message.send', { conversation_id: id, ...message })),
  read: (id, seq) => socketRequest('act.conv.read', { conversation_id: id, seq }),
  revoke: (messageId) => socketRequest('act.message.revoke', { message_id: messageId }),
}

export const currentTransport = (): ChatTransport => (socketReady.value ? socketTransport : httpTransport)
