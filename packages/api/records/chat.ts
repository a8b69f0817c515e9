import type { CheckinResultPayload, CheckinRewardPayload } from './clubs'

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
  last_activity_at?: string | null
  last_body: string
  last_kind: string
  last_sender_user_id: number | null
  last_sender_is_steward?: boolean
  unread: number
  muted: boolean
  pinned: boolean
  temporary?: boolean
}

export interface TextPayload {
  /** `auth` if the AI steward asks for permission to repair the user's network. */
  network_repair?: string
  /** What the AI steward did for this answer. */
  tool_steps?: { label?: string; ok?: boolean }[]
}

export interface StickerPayload {
  pack: string
  id: number
}

export interface SystemEventPayload {
  event: 'join' | 'leave' | 'kick' | 'stream'
  user_id: number
}

export interface DicePayload {
  value: number
}

export interface InvitePayload {
  room_id: number
  code: string
}

export interface CheckinPayload {
  /** Set in a message that this client sends: the day for which the user checks in. */
  expected_day?: string
  day?: string
}

export interface LuckyBagPayload {
  club_id: number
  room_id: number | null
  distribution_id: number
  title?: string
  description?: string
  prize_count: number
  expires_at: string | null
}

export interface LuckyBagBroadcastPayload {
  text?: string
  prize_name?: string
}

/** The `payload` of each kind of message. Other clients write parts of it, so readers must check what they use. */
export interface MessagePayloads {
  text: TextPayload
  sticker: StickerPayload
  system: SystemEventPayload
  dice: DicePayload
  invite: InvitePayload
  image: object
  checkin_entry: object
  checkin: CheckinPayload
  checkin_result: CheckinResultPayload
  checkin_greeting: { text: string }
  checkin_reward: CheckinRewardPayload
  checkin_claim: { text: string }
  lucky_bag: LuckyBagPayload
  lucky_bag_broadcast: LuckyBagBroadcastPayload
  lucky_bag_fulfillment: object
}

export type MessageKind = keyof MessagePayloads

/** One message. Only messages that this client is sending have the last three fields. */
export interface ChatMessage {
  /** 0 until the server has confirmed the message. */
  id: number
  conversation_id: number
  /** The place in the conversation, from 1; 0 until confirmed. */
  seq: number
  /** Null for the system and the AI steward. */
  sender_user_id: number | null
  sender_nickname?: string
  sender_is_steward?: boolean
  /** May be a kind that this client doesn't know. The user is then asked to update the client. */
  kind: string
  body: string
  payload: Record<string, unknown>
  image_id: string | number | null
  image: { width: number; height: number } | null
  /** `shadow` marks a message that moderation holds back. */
  moderation: string
  /** User ids; 0 stands for everyone. */
  mentions: number[]
  client_msg_id: string
  revoked_at: string | null
  created_at: string
  local_image_url?: string
  status?: 'pending' | 'failed'
  error?: string
}

/** The kinds of messages that this client can send. */
export type OutgoingKind = 'text' | 'sticker' | 'image' | 'checkin'

export interface OutgoingMessage {
  kind?: OutgoingKind
  body?: string
  payload?: Record<string, unknown>
  image_id?: string | number
  mentions?: number[]
  client_msg_id: string
}

/** The reply to a sent message: the message as stored. After a check-in, it also contains the answers to it. */
export interface SentMessage extends ChatMessage {
  checkin_reply?: ChatMessage
  checkin_greeting?: ChatMessage
  checkin_rewards: ChatMessage[]
}

export interface ConversationListResult {
  items: Conversation[]
  /** Sent as `since` in the next request, to get only the changes. */
  cursor: string
  /** The service conversations that the user may still see. The client removes the others from its list. */
  service_conversation_ids?: number[]
}

export interface MessageHistoryPage {
  items: ChatMessage[]
  last_seq: number
}

export interface MessageHistoryQuery {
  after_seq?: number
  before_seq?: number
  limit?: number
}

/** The reply to opening a conversation. Fields in `conversation_summary` take precedence over the fields beside it. */
export interface OpenedConversation extends Partial<Conversation> {
  id: number
  kind: ConversationKind
  people?: unknown
  conversation_summary?: Partial<Conversation>
}

export interface ServiceInboxItem extends OpenedConversation {
  service_member_user_id: number
  created_at?: string
  member_nickname?: string
  member_avatar_url?: string
}

export interface ServiceInboxMember {
  user_id: number
  nickname: string
  passport_id: string
}

export interface ServiceInboxReply {
  items?: ServiceInboxItem[]
  members?: ServiceInboxMember[]
  total: number
  member_total?: number
  page_size: number
}

export interface ConversationParticipant {
  user_id: number
  nickname?: string
}

export interface MentionMembersPage {
  items: ConversationParticipant[]
  can_mention_all: boolean
  /** Sent as `after` to get the next page. 0 or absent on the last page. */
  next_cursor?: number
}

export type MentionMembersQuery = { q?: string; after?: number } | { user_id: number }

export interface MessageImageUpload {
  id: string | number
  /** `processing` until the server is done with the picture. */
  status: string
}
