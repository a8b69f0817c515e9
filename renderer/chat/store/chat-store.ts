import { isId } from '@vostrala/api/id'
import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { classifySeq, isServiceKind } from '../model'
import { createHistory } from './history'
import { createListLoads } from './list-loads'
import { createMessageLists } from './message-lists'
import { createOutbox } from './outbox'
import { createPresence } from './presence'
import { createPreviews } from './previews'
import { createReading } from './reading'
import { createRows } from './rows'
import { createServiceOpens } from './service-opens'
import { createChatState, signedInUserId, type ChatCacheAdapter } from './state'
import type { ChatTransport } from './transport'
import { AI_STEWARD, createTyping } from './typing'
import { createUnread } from './unread'

const noCache: ChatCacheAdapter = { load: async () => null, save() {} }

/**
 * Holds the user's conversations and messages. They stay consistent although the cache, the server's answers, its
 * pushes and the user change them at the same time. Each subject has its own file. What concerns several is here.
 */
export function createChatStore(
  transport: () => ChatTransport,
  cache = noCache,
  dividerTime: () => number | null = () => null,
  isOver: (row: Conversation) => boolean = () => false,
) {
  const state = createChatState(transport, cache, isOver)
  /** The conversation that was last opened in the panel. It stays set while the window has no focus. */
  let lastOpened: number | undefined
  const isInUse = (id: number): boolean => id === lastOpened || outbox.isSending(id)

  const previews = createPreviews(state)
  const presence = createPresence(state)
  const typing = createTyping(state)
  const lists = createMessageLists(state, dividerTime, isInUse)
  const history = createHistory(state, lists)
  const unread = createUnread(state, lists)
  const loads = createListLoads(state, unread, presence, removeConversation)
  const rows = createRows(state, lists, loads, previews)
  const reading = createReading(state, unread, loads)
  const outbox = createOutbox(state, lists, history, rows)

  /** Removes a conversation. `opens` are the openings that began before this. They must not add it again. */
  function removeConversation(id: number, opens: Iterable<Set<number>>): void {
    typing.stopTyping(id, AI_STEWARD)
    for (const left of opens) left.add(id)
    state.track(id, 'touched', 'registered')
    if (id === state.lastRegistered || isServiceKind(state.rowOf(id)?.kind)) state.pendingReads.delete(id)
    if (id === state.lastRegistered) state.lastRegistered = undefined
    // A conversation in use keeps its messages: it may be on screen here although another device has hidden it.
    if (!isInUse(id)) lists.forget(id)
    state.commit(state.conversations.value.filter((row) => row.id !== id))
  }

  async function applyPush(id: number, message: ChatMessage): Promise<void> {
    if (classifySeq(lists.localMax(id), message.seq) !== 'duplicate') {
      if (message.sender_user_id) typing.stopTyping(id, message.sender_user_id)
      if (message.sender_is_steward && message.kind === 'text') typing.stopTyping(id, AI_STEWARD)
      if (lists.hasNewer(id)) return
    }
    await history.receive(id, [message])
  }

  function applyRevoked(id: number, messageId: number): void {
    lists.markRevoked(id, messageId)
    if (state.previewConversation.value?.id === id) history.loadHistory(id).catch(() => {})
    else if (state.rowOf(id)) void loads.refresh(id)
  }

  async function revoke(id: number, messageId: number): Promise<void> {
    if (!isId(messageId)) throw new Error('消息尚未发送成功，无法撤回')
    const isCurrent = state.begin()
    try {
      await transport().revoke(messageId)
    } catch (error) {
      const isGone = (message: ChatMessage) => message.id === messageId && message.revoked_at
      if (!isOutcomeUnknown(error) || !(await history.findMessage(id, isGone))) throw error
    }
    if (isCurrent()) applyRevoked(id, messageId)
  }

  /** Called before a request that writes a message. Returns a check for this message, in case the answer gets lost. */
  function expectMessage(id: number, kind: ChatMessage['kind']): () => Promise<boolean> {
    const userId = signedInUserId()
    const before = Math.max(lists.localMax(id), state.rowOf(id)?.last_seq ?? 0)
    const isMeant = (message: ChatMessage) =>
      message.kind === kind && message.sender_user_id === userId && message.seq > before
    return async () => (await history.findMessage(id, isMeant)) !== null
  }

  /** Loads everything that the connection may have lost. Never rejects, and may run several times at once. */
  async function resync(resetPresence = false): Promise<void> {
    const isCurrent = state.begin()
    if (resetPresence) presence.resetPresence()
    await reading.resendMarks()
    if (!isCurrent()) return
    try {
      await loads.loadConversations(true)
    } catch {
      return
    }
    for (const { id } of state.conversations.value) if (isCurrent()) await history.catchUp(id)
  }

  return {
    reset: state.reset,
    /** Removes ended conversations from the list. Called when one may have ended although no row has changed. */
    dropEnded: () => state.conversations.value.some(isOver) && state.commit(),
    ...previews,
    conversations: state.conversations,
    ...rows,
    beginClubServiceOpen: createServiceOpens(state, unread, presence),
    serviceMemberOnline: presence.serviceMemberOnline,
    beginServicePresenceSnapshot: presence.beginServicePresenceSnapshot,
    applyServicePresence: presence.applyServicePresence,
    messages: lists.messages,
    listOf: lists.listOf,
    historyDividerIndex: lists.historyDividerIndex,
    localMax: lists.localMax,
    hasNewer: lists.hasNewer,
    merge: (id: number, messages: readonly ChatMessage[]) => lists.merge(id, messages),
    applyPush,
    applyRead: reading.applyRead,
    applyLeft: (id: number) => removeConversation(id, state.openTrackers),
    applyRevoked,
    ...typing,
    hydrate: loads.hydrate,
    waitForHydration: loads.waitForHydration,
    loadConversations: loads.loadConversations,
    wholeLoads: loads.wholeLoads,
    loadHistory: (id: number) => history.loadHistory((lastOpened = id)),
    loadOlder: history.loadOlder,
    loadNewer: history.loadNewer,
    missesMessages: history.missesMessages,
    enqueue: outbox.enqueue,
    enqueueImage: outbox.enqueueImage,
    retry: outbox.retry,
    revoke,
    expectMessage,
    markRead: reading.markRead,
    resync,
  }
}
