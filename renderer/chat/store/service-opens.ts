import type { Conversation } from '@vostrala/api/records/chat'
import type { Presence } from './presence'
import type { ChatState } from './state'
import type { Unread } from './unread'

type Settings = Pick<Conversation, 'muted' | 'pinned'>

const lastMessageOf = (row: Conversation) => ({
  last_seq: row.last_seq,
  last_message_at: row.last_message_at,
  last_activity_at: row.last_activity_at,
  last_body: row.last_body,
  last_kind: row.last_kind,
  last_sender_user_id: row.last_sender_user_id,
  last_sender_is_steward: row.last_sender_is_steward,
  service_pending: row.service_pending,
  last_mention_seq: row.last_mention_seq,
})

/** Adds a service conversation to the list when it is opened. It stays there even if the server's list lacks it. */
export function createServiceOpens(state: ChatState, unread: Unread, presence: Presence) {
  /** Merges an opened conversation with its local row. `before`: the local settings when the open began. */
  function combine(opened: Conversation, local: Conversation, before?: Settings): Conversation {
    const newer = local.last_seq > opened.last_seq ? local : opened
    const position = Math.max(local.last_read_seq, opened.last_read_seq)
    const readFurther = local.last_seq === opened.last_seq && local.last_read_seq > opened.last_read_seq
    const setting = (name: keyof Settings) => (before && before[name] !== local[name] ? local : opened)[name]
    return {
      ...opened,
      ...lastMessageOf(newer),
      last_read_seq: position,
      unread: unread.unreadAfterRead(readFurther ? local : newer, position),
      muted: setting('muted'),
      pinned: setting('pinned'),
    }
  }

  /** Called before the request to open a conversation. The caller must always call `finish` in the end. */
  return function beginClubServiceOpen() {
    const before = new Map(state.conversations.value.map(({ id, muted, pinned }) => [id, { muted, pinned }]))
    const recordPresence = presence.beginServicePresenceSnapshot()
    const left = new Set<number>()
    state.openTrackers.add(left)

    function register(opened: Conversation, applyPresence = false): boolean {
      const { id } = opened
      // The conversation isn't added after `finish` or a reset of the store, nor if it was left meanwhile.
      if (!state.openTrackers.has(left) || opened.kind !== 'club_service' || left.has(id)) return false
      if (applyPresence) recordPresence([opened])
      state.lastRegistered = id
      state.track(id, 'touched', 'registered')
      const local = state.rowOf(id)
      state.put(unread.withPendingRead(local ? combine(opened, local, before.get(id)) : opened))
      return true
    }
    return { register, finish: () => void state.openTrackers.delete(left) }
  }
}
