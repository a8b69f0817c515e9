export type ConversationKind = 'direct' | 'club' | 'club_service' | 'club_ai_consult' | 'room'

/** One row of the conversation list, as the server sends it. */
export interface Conversation {
  id: number
  kind: ConversationKind
  /** The other user of a `direct` conversation, else 0. */
  peer_user_id: number
  club_id: number | null
  club_name: string | null
  club_avatar_url: string | null
  room_id: number | null
  room_title: string | null
  room_status: string | null
  service_member_user_id: number
  service_member_online?: boolean
  service_pending: boolean
  ai_paused_until: string | null
  last_seq: number
  last_read_seq: number
  last_mention_seq: number
  last_message_at: string | null
  last_activity_at?: string
  last_body: string
  last_kind: string
  last_sender_user_id: number | null
  last_sender_is_steward?: boolean
  unread: number
  muted: boolean
  pinned: boolean
  temporary?: boolean
}
