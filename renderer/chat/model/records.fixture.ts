import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import type { CurrentUser } from '@vostrala/api/records/session'
import { createApp } from 'vue'
import { installDataLayer, resetAccountData, useAccount } from '../../core/data'

installDataLayer(createApp({ render: () => null }))

export const ME = 1
export const PEER = 2

export function signIn(id = ME) {
  resetAccountData()
  useAccount().currentUser = { id } as CurrentUser
}

export const atSecond = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString()

export const row = (id: number, fields: Partial<Conversation> = {}): Conversation => ({
  id,
  kind: 'direct',
  peer_user_id: PEER,
  club_id: null,
  club_name: null,
  club_avatar_url: null,
  room_id: null,
  room_title: null,
  room_status: null,
  service_member_user_id: 0,
  service_pending: false,
  ai_paused_until: null,
  last_seq: 0,
  last_read_seq: 0,
  last_mention_seq: 0,
  last_message_at: null,
  last_body: '',
  last_kind: '',
  last_sender_user_id: null,
  last_sender_is_steward: false,
  unread: 0,
  muted: false,
  pinned: false,
  ...fields,
})

/** A service conversation between the peer and the staff of club 7. The user belongs to the staff. */
export const serviceRow = (id: number, fields: Partial<Conversation> = {}) =>
  row(id, { kind: 'club_service', peer_user_id: 0, club_id: 7, service_member_user_id: PEER, ...fields })

/** A message from the peer, written `seq` seconds after the start of 2026. */
export const message = (seq: number, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id: seq && 10_000 + seq,
  conversation_id: 1,
  seq,
  sender_user_id: PEER,
  kind: 'text',
  body: `第 ${seq} 条`,
  payload: {},
  image_id: null,
  image: null,
  moderation: 'pass',
  mentions: [],
  client_msg_id: '',
  revoked_at: null,
  created_at: atSecond(seq),
  ...fields,
})
