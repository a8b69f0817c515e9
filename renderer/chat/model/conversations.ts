import type { ChatMessage, Conversation, ConversationKind } from '@vostrala/api/records/chat'
import { clubEntry, personNickname, usePeople } from '../../core/directories'
import { displayName } from '../../people'
import { renderMentionText } from './mentions'
import { isCheckinKind, traitsOf } from './message-kinds'
import { isServiceKind, isServiceSteward } from './service-sides'

const timeOf = (time: string | null | undefined) => (time && Date.parse(time)) || 0

export const isFutureTime = (time: string | null | undefined, now = Date.now()): boolean => timeOf(time) > now

export const hasMention = (conversation: Conversation): boolean =>
  conversation.last_mention_seq > conversation.last_read_seq

function conversationTitle({ kind, club_name, room_title }: Conversation): string {
  switch (kind) {
    case 'club':
      return club_name || '俱乐部频道'
    case 'club_service':
      return `${club_name || '俱乐部'}管家`
    case 'club_ai_consult':
      return `${club_name || '俱乐部'}管家私聊`
    case 'room':
      return room_title || '房间'
    default:
      return '私聊'
  }
}

export function conversationLabel(conversation: Conversation): string {
  const { kind, peer_user_id: peer, service_member_user_id: member } = conversation
  if (kind === 'direct' && peer) return displayName(peer)
  const title = conversationTitle(conversation)
  return isServiceSteward(conversation) ? `${personNickname(member) ?? '玩家'} · ${title}` : title
}

/** Returns the address of the other person's picture, or else of the club's. Empty if there is none. */
export function conversationAvatar(conversation: Conversation): string {
  const { kind, club_id: clubId } = conversation
  const person = isServiceSteward(conversation)
    ? conversation.service_member_user_id
    : kind === 'direct' && conversation.peer_user_id
  if (person) return usePeople().get(person)?.avatar_url ?? ''
  return clubId && (kind === 'club' || isServiceKind(kind)) ? (clubEntry(clubId)?.avatar_url ?? '') : ''
}

export const lastMessagePreview = ({ last_kind: kind, last_body: body }: Conversation): string =>
  (kind && traitsOf(kind).preview) || body

type Authored = Pick<ChatMessage, 'sender_nickname' | 'sender_is_steward'> &
  Partial<Pick<ChatMessage, 'kind' | 'sender_user_id'>>

function senderName({ kind = '', sender_user_id, sender_nickname, sender_is_steward }: Authored): string {
  if (sender_user_id) return displayName(sender_user_id, sender_nickname)
  const { speaker } = traitsOf(kind)
  if (speaker === 'steward' && isCheckinKind(kind)) return '管家'
  if (sender_is_steward) return 'AI 管家'
  return speaker === 'system' || sender_user_id === null ? '系统' : ''
}

export function prefixSender(kind: ConversationKind | undefined, text: string, message: Authored): string {
  const name = text && kind !== 'direct' ? senderName(message) : ''
  return name ? `${name}：${text}` : text
}

/** Replaces the mention codes in a message by names. */
export const readableText = (wire: string): string => renderMentionText(wire, displayName)

export const conversationSummary = (conversation: Conversation): string =>
  prefixSender(conversation.kind, readableText(lastMessagePreview(conversation)), {
    kind: conversation.last_kind,
    sender_user_id: conversation.last_sender_user_id,
    sender_is_steward: conversation.last_sender_is_steward,
  })

// `last_activity_at` is null if there are only check-ins. Only rows without this field use `last_message_at`.
const activityOf = ({ last_activity_at, last_message_at }: Conversation) =>
  timeOf(last_activity_at === undefined ? last_message_at : last_activity_at)

export const compareConversations = (a: Conversation, b: Conversation): number =>
  Number(!!b.pinned) - Number(!!a.pinned) ||
  activityOf(b) - activityOf(a) ||
  timeOf(b.last_message_at) - timeOf(a.last_message_at)

export const sortConversations = (conversations: readonly Conversation[]): Conversation[] =>
  conversations.toSorted(compareConversations)
