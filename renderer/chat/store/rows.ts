import type { ChatMessage, Conversation, ConversationKind } from '@vostrala/api/records/chat'
import { shallowRef } from 'vue'
import { countsAsServiceUnread, isCheckinKind, lastMessageFields } from '../model'
import type { ListLoads } from './list-loads'
import type { MessageLists } from './message-lists'
import type { Previews } from './previews'
import { signedInUserId, type ChatState } from './state'

export interface ConversationSettings {
  muted?: boolean | null
  pinned?: boolean | null
  ai_paused_until?: string | null
  service_pending?: boolean
}

interface UnreadFilter {
  includeMuted?: boolean
  /** Which room's conversation counts. Null: no room's. Undefined: every room's. */
  roomId?: number | null
  kind?: ConversationKind
}

export type Rows = ReturnType<typeof createRows>

/** Updates the rows of the list after messages and after changes of the user's settings. */
export function createRows(
  state: ChatState,
  lists: MessageLists,
  loads: ListLoads,
  { isTemporary }: Previews,
) {
  const { conversations, rowOf } = state
  /** The conversation with the latest new message. `silent`: the message was a check-in. */
  const lastBumped = shallowRef<{ id: number; kind: 'new' | 'silent'; token: number } | null>(null)
  let bumps = 0
  /** While `seekInList` loads the list: the conversations found missing since it began. Otherwise null. */
  let soughtSince: Set<number> | null = null
  state.onReset(() => {
    lastBumped.value = null
    soughtSince = null
  })

  /** Adds a conversation that was just opened. A list that is being loaded may lack it and must not remove it. */
  function putConversation(conversation: Conversation) {
    // A list that is being loaded may bring the settings that this row lacks. With `touched`, they would be ignored.
    state.track(conversation.id, 'advanced')
    state.put(conversation)
  }

  function addConversationIfMissing(conversation: Conversation) {
    if (!rowOf(conversation.id)) putConversation(conversation)
  }

  const isMissing = (id: number) => !isTemporary(id) && !rowOf(id)

  async function seekInList() {
    const isCurrent = state.begin()
    const sought = (soughtSince = new Set<number>())
    await loads.loadConversations(true).catch(() => {})
    if (!isCurrent()) return
    soughtSince = null
    // If a conversation or a message is newer than the request, the answer lacks it. Then the list is loaded again.
    const isBehind = (id: number) => (rowOf(id)?.last_seq ?? Infinity) < lists.localMax(id)
    if ([...sought].some((id) => isMissing(id) || isBehind(id))) void seekInList()
  }

  /** Loads a conversation that the list lacks. With `single` it is loaded alone, and only then can it be awaited. */
  function ensureConversation(id: number, single = false, again = true): Promise<void> | undefined {
    if (!isMissing(id)) return
    if (single) return loads.refresh(id, again)
    if (soughtSince) soughtSince.add(id)
    else void seekInList()
  }

  function takeAsLast(row: Conversation, message: ChatMessage) {
    // A check-in doesn't count as activity: every member sends one every day, which would keep the channel at the top.
    if (!isCheckinKind(message.kind)) row.last_activity_at = message.created_at
    else if (row.last_activity_at === undefined) row.last_activity_at = row.last_message_at
    Object.assign(row, lastMessageFields(message))
  }

  /** Updates a conversation's row for a new message. Messages of `readerId` don't count as unread. */
  function bumpConversation(id: number, message: ChatMessage, readerId = signedInUserId()) {
    const { seq, sender_user_id: sender } = message
    const live = !message.revoked_at && !state.revoked.has(message.id)
    if (isTemporary(id)) {
      const preview = state.previewConversation.value
      if (live && preview?.id === id && seq >= preview.last_seq)
        Object.assign(preview, lastMessageFields(message), { last_seq: seq })
      return
    }
    state.track(id, id === state.lastRegistered ? 'touched' : 'advanced')
    const row = rowOf(id)
    if (!row) return

    const ahead = seq - Math.max(row.last_seq, row.last_read_seq)
    const checkin = isCheckinKind(message.kind)
    const service = row.kind === 'club_service'
    if (service && !checkin && seq >= row.last_seq)
      row.service_pending = sender === row.service_member_user_id
    if (live && seq >= row.last_seq) takeAsLast(row, message)
    row.last_seq = Math.max(row.last_seq, seq)
    const counts = service
      ? live && countsAsServiceUnread(row, readerId, message)
      : !checkin && sender !== readerId
    if (ahead > 0 && counts) {
      row.unread += service ? 1 : ahead
      if (message.mentions.some((called) => called === 0 || called === readerId)) row.last_mention_seq = seq
    }
    state.commit()

    if (ahead > 0 && live) lastBumped.value = { id, kind: checkin ? 'silent' : 'new', token: ++bumps }
    // If messages have been skipped, only the server knows which of them count as unread, so the row is loaded again.
    if (service && ahead > 0 && (ahead > 1 || loads.isRefreshing(id))) void loads.refresh(id)
  }

  function applySettings(id: number, settings: ConversationSettings) {
    const refreshing = loads.isRefreshing(id)
    if (refreshing || id === state.lastRegistered) state.track(id, 'touched')
    const row = rowOf(id)
    if (row) {
      row.muted = settings.muted ?? row.muted
      row.pinned = settings.pinned ?? row.pinned
      if (settings.ai_paused_until !== undefined) row.ai_paused_until = settings.ai_paused_until
      if (settings.service_pending !== undefined) row.service_pending = settings.service_pending
      state.commit()
    }
    if (refreshing) void loads.refresh(id)
  }

  function unreadCount({ includeMuted = true, roomId, kind }: UnreadFilter = {}): number {
    const counts = (row: Conversation) =>
      (includeMuted || !row.muted) &&
      (!kind || row.kind === kind || (kind === 'club_service' && row.kind === 'club_ai_consult')) &&
      (roomId === undefined || row.kind !== 'room' || (roomId !== null && row.room_id === roomId))
    return conversations.value.filter(counts).reduce((sum, row) => sum + Math.max(0, row.unread), 0)
  }

  return {
    lastBumped,
    putConversation,
    addConversationIfMissing,
    ensureConversation,
    bumpConversation,
    applySettings,
    unreadCount,
  }
}
