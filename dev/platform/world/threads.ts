import type { ChatMessage, ConversationKind } from '@vostrala/api/records/chat'
import type { Clock } from './clock'

/** A message as the server stores it, without the fields that a client adds while it sends the message. */
export interface Message extends Omit<ChatMessage, 'local_image_url' | 'status' | 'error'> {
  image_id: string | null
}

/** What one person has done with a conversation. */
export interface ReaderState {
  read: number
  mention: number
  muted: boolean
  pinned: boolean
  left: boolean
}

export interface Thread {
  id: number
  kind: ConversationKind
  /** The two users of a `direct` thread. */
  people: number[]
  club_id: number | null
  room_id: number | null
  /** The member whom a service thread belongs to. */
  member_user_id: number
  messages: Message[]
  ai_paused_until: string | null
  /** The staff has marked all questions up to this message as dealt with. */
  resolved_seq: number
  readers: Map<number, ReaderState>
  /** Grows with every change of any thread, so that a list can request only the changes since its last answer. */
  revision: number
}

export function createThread(id: number, kind: ConversationKind, part: Partial<Thread> = {}): Thread {
  return {
    id,
    kind,
    people: [],
    club_id: null,
    room_id: null,
    member_user_id: 0,
    messages: [],
    ai_paused_until: null,
    resolved_seq: 0,
    readers: new Map(),
    revision: 1,
    ...part,
  }
}

export function createMessage(clock: Clock, thread: Thread, id: number, part: Partial<Message>): Message {
  return {
    id,
    conversation_id: thread.id,
    seq: (thread.messages.at(-1)?.seq ?? 0) + 1,
    sender_user_id: null,
    sender_is_steward: false,
    kind: 'text',
    body: '',
    payload: {},
    image_id: null,
    image: null,
    moderation: 'pass',
    mentions: [],
    client_msg_id: '',
    revoked_at: null,
    created_at: clock.iso(),
    ...part,
  }
}
