import { isId } from '@vostrala/api/id'
import type { Conversation, ConversationListResult } from '@vostrala/api/records/chat'
import { ref } from 'vue'
import { NoAnswerError } from '../../core/request'
import { isServiceKind, isServiceSteward } from '../model'
import type { Presence } from './presence'
import { createRepeater } from './repeater'
import type { ChatState, LoadTracker } from './state'
import type { Unread } from './unread'

const MAX_KNOWN_IDS = 200
/** The main process keeps no more rows than this. */
const MAX_CACHED_ROWS = 200

const lacksPeer = (row: Conversation) => row.kind === 'direct' && !isId(row.peer_user_id)
const predatesStewardField = (row: Conversation) =>
  row.kind !== 'direct' && row.last_seq > 0 && row.last_sender_is_steward === undefined
const idOf = (row: Conversation) => row.id

export type ListLoads = ReturnType<typeof createListLoads>

/** Loads the conversations from the cache and the server, without undoing changes that happen meanwhile. */
export function createListLoads(
  state: ChatState,
  { readUpTo, withPendingRead }: Unread,
  presence: Presence,
  removeConversation: (id: number, opens: Iterable<Set<number>>) => void,
) {
  const { conversations, rowOf } = state
  const refreshes = createRepeater(state, (id) => loadConversations(true, id))
  /** How often the whole list has been loaded from the server. */
  const wholeLoads = ref(0)
  let hydration: Promise<void> | undefined
  state.onReset(() => (hydration = undefined))

  async function tracked<T>(load: (tracker: LoadTracker) => Promise<T>): Promise<T> {
    const tracker: LoadTracker = { touched: new Set(), registered: new Set(), advanced: new Set() }
    state.loadTrackers.add(tracker)
    try {
      return await load(tracker)
    } finally {
      state.loadTrackers.delete(tracker)
    }
  }

  /** Returns `rows`, and the local rows that are missing there and for which `stays` is true. */
  function withLocalRows(rows: Conversation[], stays: (id: number) => boolean) {
    const given = new Set(rows.map(idOf))
    return [...rows, ...conversations.value.filter(({ id }) => !given.has(id) && stays(id))]
  }

  /** Removes service conversations that the user may no longer see. Returns the loaded rows that they may see. */
  function applyAccess(
    { items, service_conversation_ids: granted }: ConversationListResult,
    scope: { only?: number; known: number[]; opens: Set<number>[]; tracker: LoadTracker },
  ) {
    const { only, known, opens, tracker } = scope
    const loaded = items.filter(({ id }) => only === undefined || id === only)
    if (!granted) return loaded
    const isLost = ({ id, kind }: Conversation) =>
      isServiceKind(kind) && !granted.includes(id) && !tracker.registered.has(id)
    const asked = new Set([...known, ...loaded.map(idOf)])
    const kept = loaded.filter((row) => !isLost(row))
    for (const row of conversations.value)
      if (asked.has(row.id) && isLost(row)) removeConversation(row.id, opens)
    return kept
  }

  function reconcile(loaded: Conversation, tracker: LoadTracker, only?: number): Conversation[] {
    const local = rowOf(loaded.id)
    if (tracker.touched.has(loaded.id)) return local ? [withPendingRead(local)] : []
    if (!local || !(isServiceKind(local.kind) || local.id === only || tracker.advanced.has(local.id)))
      return [withPendingRead(loaded)]
    const newer = local.last_seq > loaded.last_seq ? local : loaded
    return [withPendingRead(readUpTo(newer, Math.max(local.last_read_seq, loaded.last_read_seq)))]
  }

  /** Loads the whole list, only its changes since the last load (`incremental`), or one conversation (`only`). */
  function loadConversations(incremental = false, only?: number): Promise<void> {
    const isCurrent = state.begin()
    const whole = only === undefined
    const complete = whole && (!incremental || conversations.value.some(lacksPeer))
    const known = whole ? conversations.value.filter(({ kind }) => isServiceKind(kind)).map(idOf) : [only]
    const knownIds = !whole ? '' : known.length <= MAX_KNOWN_IDS ? known.join(',') : undefined
    const recordPresence = presence.beginServicePresenceSnapshot()
    const opens = [...state.openTrackers]

    return tracked(async (tracker) => {
      const answer = await state
        .transport()
        .list(whole && !complete ? state.cursor : undefined, only, knownIds)
      if (!isCurrent()) return
      const kept = applyAccess(answer, { only, known, opens, tracker })
      recordPresence(kept.filter(({ id }) => !tracker.registered.has(id)))
      const rows = kept.flatMap((row) => reconcile(row, tracker, only))
      // The answer to an earlier load may still arrive. It must not replace these rows.
      for (const { id } of rows) state.track(id, 'advanced')
      if (whole) {
        state.cursor = answer.cursor || undefined
        wholeLoads.value += 1
      }
      const isNewer = (id: number) => tracker.touched.has(id) || tracker.advanced.has(id)
      state.commit(withLocalRows(rows, (id) => !complete || id === state.lastRegistered || isNewer(id)))

      // The server's list may lack a member's conversation that a steward has only opened, so it is loaded alone.
      const opened = whole ? rowOf(state.lastRegistered) : undefined
      if (!opened || !isServiceSteward(opened) || tracker.registered.has(opened.id)) return
      if (!answer.items.some(({ id }) => id === opened.id))
        await loadConversations(true, opened.id).catch(() => {})
    })
  }

  /** Shows the cached list. Returns false if the cache has no rows. */
  const restoreFromCache = (isCurrent: () => boolean) =>
    tracked(async ({ touched }) => {
      const cached = await state.cache.load().catch(() => null)
      if (!isCurrent() || !cached?.conversations.length) return false
      const staysLocal = (id: number) => touched.has(id) || id === state.lastRegistered
      const rows = cached.conversations.filter(({ id }) => !staysLocal(id))
      // Without a cursor the server sends all rows. They are needed if the cache has dropped some or lacks a field.
      const partial =
        cached.conversations.length >= MAX_CACHED_ROWS || cached.conversations.some(predatesStewardField)
      state.cursor = (!partial && cached.cursor) || undefined
      state.commit(withLocalRows(rows, staysLocal))
      return true
    })

  async function loadFromCacheAndServer() {
    const isCurrent = state.begin()
    if ((await restoreFromCache(isCurrent)) && !conversations.value.some(lacksPeer)) {
      try {
        return await loadConversations(true)
      } catch (error) {
        if (error instanceof NoAnswerError) throw error
        // The server may no longer accept the cursor, so the whole list is loaded below.
      }
    }
    if (!isCurrent()) return
    state.cursor = undefined
    await loadConversations()
  }

  function hydrate(): Promise<void> {
    if (hydration) return hydration
    const started = loadFromCacheAndServer().finally(() => {
      if (hydration === started) hydration = undefined
    })
    return (hydration = started)
  }

  return {
    wholeLoads,
    loadConversations,
    /** Reloads one row; never fails. */
    refresh: refreshes.request,
    isRefreshing: refreshes.isRunning,
    hydrate,
    waitForHydration: async (): Promise<void> => hydration?.catch(() => {}),
  }
}
