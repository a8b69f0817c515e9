import type { Conversation } from '@vostrala/api/records/chat'
import { ref, toRaw } from 'vue'
import type { ChatCache } from '../../../bridge'
import { useAccount } from '../../core/data'
import { sortConversations } from '../model'
import type { ChatTransport } from './transport'

/** Where the conversation list waits for the next start. */
export interface ChatCacheAdapter {
  load(): Promise<ChatCache | null>
  save(cache: ChatCache): void
}

/** What happened to rows while a list load was in flight, and its older answer must not undo. */
export interface LoadTracker {
  /** Keep their local version. */
  touched: Set<number>
  /** Opened or left: the answer says nothing about the user's access to them. */
  registered: Set<number>
  /** Got a message, were read or were loaded again: the newer version wins. */
  advanced: Set<number>
}

export const signedInUserId = (): number | null => useAccount().currentUser?.id ?? null

export type ChatState = ReturnType<typeof createChatState>

/** What the subjects of the chat store share. Rows for which `isOver` holds leave the list. */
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
    /** For each open of a service conversation in flight, the conversations left since it began. */
    openTrackers: new Set<Set<number>>(),
    /** Read here, and not yet confirmed by the server. */
    pendingReads: new Map<number, number>(),
    /** The message ids known to be revoked, with the time at which that was heard. */
    revoked: new Map<number, string>(),
    cursor: undefined as string | undefined,
    /** The service conversation that an open registered last; the server's list need not hold it. */
    lastRegistered: undefined as number | undefined,

    rowOf: (id: number | undefined) => conversations.value.find((row) => row.id === id),

    /** The returned test fails once the store was reset: answers asked for before that are dropped. */
    begin() {
      const began = generation
      return () => began === generation
    },

    track(id: number, ...sets: (keyof LoadTracker)[]) {
      for (const tracker of loadTrackers) for (const set of sets) tracker[set].add(id)
    },

    /** Ends every change of the list: takes out what is over, sorts the rest and saves it. */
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

    /** In the place of the row with its id, else as a new one. */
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
