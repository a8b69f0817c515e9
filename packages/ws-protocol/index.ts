/** The protocol between this client and the realtime service: JSON texts over one WebSocket. */

/** A frame from the client. */
export interface SocketEnvelope {
  id: string
  type: ClientMessageType
  payload?: object
}
export type ClientMessageType =
  | 'ctl.auth'
  | 'ctl.ping'
  | 'ctl.club.preview'
  | `act.${string}`
  | `rt.${string}`

/** The server's reply to the client frame of the same id. */
export interface SocketResponse {
  type: 'resp'
  id: string
  ok: boolean
  payload?: unknown
  error?: { code?: string; message?: string; fields?: Record<string, string> }
}

export const CloseCode = {
  /** The account is online in another client, or this client's online session has expired. */
  sessionTaken: 4001,
  /** The credentials are no longer valid. The close reason says why. */
  credentialsRevoked: 4003,
  tryAgainLater: 1013,
} as const

type OfConversation = 'conversation_id' | 'service_member_user_id'
type Person = 'user_id' | 'nickname' | 'avatar_url'

/** All messages that the server sends without a request, and the names of their fields, which stand beside `type`. */
interface PushFields {
  'ctl.ready': 'subs'
  'ctl.desync': never
  'ctl.pong': never
  'ctl.subs.reload': 'subs'

  'push.message': OfConversation | 'message' | 'people'
  'push.message.revoked': OfConversation | 'message_id'
  'push.mention': OfConversation | 'seq' | 'preview' | 'from_user_id' | 'from_nickname'
  'push.typing': OfConversation | 'user_id'
  'push.steward.typing': OfConversation | 'active' | 'tool_step'
  'push.conv.read': OfConversation | 'last_read_seq'
  'push.conv.settings': OfConversation | 'muted' | 'pinned' | 'ai_paused_until' | 'service_pending'
  'push.conv.left': OfConversation
  'push.repair.inspect_request': 'conversation_id'
  'push.steward.presence': 'user_id' | 'service_member_user_id' | 'presence'
  'push.presence': Person | 'presence'
  'push.friend.request': Person | 'request_id'
  'push.friend.accepted': Person

  'push.profile': 'user_id'
  'push.club.updated': 'club_id'
  'push.resources': 'domains' | 'club_online_counts'
  'push.membership': never
  'push.catalog': never

  'push.room.members': 'room_id' | 'members' | 'player_count' | 'teams_push_id'
  /** Contains only those fields of the room that have changed. */
  'push.room.state':
    | 'room_id'
    | 'title'
    | 'status'
    | 'closed_reason'
    | 'host_user_id'
    | 'locked'
    | 'notice'
    | 'tags'
    | 'min_points'
    | 'max_points'
    | 'mode'
    | 'cloud_host'
    | 'force_relay'
    | 'voice_mute_all'
    | 'voice_allow_unmute'
    | 'current_match'
    | 'stream_url'
    | 'stream_links'
  'push.room.netq': 'room_id' | 'quality'
  'push.room.teams': 'room_id' | 'revision' | 'teams' | 'memberships' | 'change' | 'teams_push_id'
  'push.lobby': 'game' | 'club_id'
  'push.gathering.host': 'room_id'
  'push.net.rotated': never
  'push.net.revoked': 'room_id'
  'push.voice.permission': 'room_id' | 'can_publish'
  'push.voice.microphone': 'room_id' | 'user_id' | 'revision' | 'claim_id' | 'request_id'
  'push.voice_state': 'room_id' | 'user_id' | 'mic' | 'deaf' | 'channel_id' | 'channel_revision' | 'left'
  'push.voice.channels': never

  'push.qr.scanned': 'ticket_id'
  'push.event.reminder': 'event_id' | 'slug' | 'title' | 'starts_at' | 'kind'
  'push.medal.awarded': 'medals'
  'push.ticket.message': 'ticket_id'
  'push.ticket.status': 'ticket_id'
  'push.ticket.edit': 'ticket_id'
  'push.ticket.updated': 'ticket_id'

  // These pushes are for other clients of the platform. This client ignores them.
  'push.support.note': never
  'push.support.note.edit': never
  'push.support.note.delete': never
  'push.support.queue': never
  'push.audit.message': never
  'push.audit.rejected': never
  'push.audit.recheck': never
}

export type PushType = keyof PushFields

/** A push of one of these types. The values of its fields are unknown until the receiver has checked them. */
export type Push<Type extends PushType = PushType> = {
  [T in Type]: { type: T } & { [Field in PushFields[T]]?: unknown }
}[Type]

/** Any frame from the server. If it answers a frame from the client, both have the same `id`. */
export type ServerFrame = (Push | SocketResponse) & { id?: unknown }
