import type { Conversation } from '@vostrala/api/records/chat'
import { ref, toRaw } from 'vue'
import type { ChatCache } from '../../../bridge'
import { useAccount } from '../../core/data'
import { sortConversations } from '../model'
import type { ChatTransport } from './transport'

/** Keeps the list of conversations for the next start. */
export interface ChatCacheAdapter {
  load(): Promise<ChatCache | null>
  save(cache: ChatCache): void
}

/** Conversations that have changed during the load of a list. Its answer may be older and must not undo that. */
export interface LoadTracker {
  /** The ids of conversations whose rows in the answer are ignored. The local rows stay as they are. */
  touched: Set<number>
  /** The conversation was opened or left. The answer can't tell whether the user may see it. */
  registered: Set<number>
  /** The conversation got a message, was read or was loaded again. The newer row is used. */
  advanced: Set<number>
}

export const signedInUserId = (): number | null => useAccount().currentUser?.id ?? null

export type ChatState = ReturnType<typeof createChatState>

/** The state that all parts of the chat store share. Rows for which `isOver` is true are removed from the list. */
export function createChatState(
  transport: () => ChatTransport,
  cache: ChatCacheAdapter,
  isOver: (row: Conversation) => boolean,
) {
  const conversations = ref<Conversation[]>([])
  const previewConversation = ref<Conversation | null>(null)
  const loadTrackers = new Set<LoadTracker>()
  const resets: (() => void)[] = []
  let generation = 0

  const state = {
    transport,
    cache,
    conversations,
    previewConversation,
    loadTrackers,
    /** For each service conversation that is being opened: the ids of conversations that were left meanwhile. */
    openTrackers: new Set<Set<number>>(),
    /** By conversation id: the seq up to which the user has read here, until the server confirms it. */
    pendingReads: new Map<number, number>(),
    /** The ids of revoked messages, with the time at which the client learned of it. */
    revoked: new Map<number, string>(),
    cursor: undefined as string | undefined,
    /** The id of the service conversation that was opened last. Its row is kept even if the server's list lacks it. */
    lastRegistered: undefined as number | undefined,

    rowOf: (id: number | undefined) => conversations.value.find((row) => row.id === id),

    /** Returns a function that is true until the store is reset. Answers that arrive after a reset are dropped. */
    begin() {
      const began = generation
      return () => began === generation
    },

    track(id: number, ...sets: (keyof LoadTracker)[]) {
      for (const tracker of loadTrackers) for (const set of sets) tracker[set].add(id)
    },

    /** Called at the end of every change of the list. Removes ended conversations, sorts the others and saves them. */
    commit(rows = conversations.value) {
      const left = toRaw(rows)
        .map(toRaw)
        .filter((row) => !isOver(row))
      const sorted = sortConversations(left)
      conversations.value = sorted
      cache.save({
        cursor: state.cursor ?? null,
        conversations: sorted.map(({ service_member_online: _online, ...row }) => row),
      })
    },

    /** Replaces the row with the same id, or adds a new one. */
    put(row: Conversation): void {
      const rows = conversations.value
      const at = rows.findIndex(({ id }) => id === row.id)
      state.commit(at < 0 ? [row, ...rows] : rows.with(at, row))
    },

    onReset: (reset: () => void) => void resets.push(reset),

    reset() {
      generation += 1
      state.cursor = state.lastRegistered = undefined
      for (const held of [loadTrackers, state.openTrackers, state.pendingReads, state.revoked]) held.clear()
      previewConversation.value = null
      conversations.value = []
      for (const reset of resets) reset()
    },
  }
  return state
}
