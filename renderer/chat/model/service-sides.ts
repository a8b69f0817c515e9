import { isId } from '@vostrala/api/id'
import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import { useAccount } from '../../core/data'
import { isCheckinKind } from './message-kinds'

// A service conversation belongs to one member. Everybody else in it is the club's staff: the steward side.

/** A conversation, or a push that names the member before the conversation is loaded. */
export type Served = Pick<Conversation, 'service_member_user_id'>
type UserId = number | null | undefined

export const isServiceKind = (kind: string | undefined): boolean =>
  kind === 'club_service' || kind === 'club_ai_consult'

export function isServiceSteward({
  kind,
  service_member_user_id: member,
}: Served & Pick<Conversation, 'kind'>): boolean {
  if (!isServiceKind(kind) || !member) return false
  const user = useAccount().currentUser
  return !!user && user.id !== member
}

export const isStewardConversationFor = (
  conversation: Conversation | null | undefined,
  id: number,
  clubId: number,
  memberId: number,
): boolean =>
  isId(id) &&
  conversation?.id === id &&
  conversation.kind === 'club_service' &&
  conversation.club_id === clubId &&
  conversation.service_member_user_id === memberId

/** For the member, everybody else is the other party. For the staff, only the member is, not their colleagues. */
export function isFromOtherParty(
  { service_member_user_id: member }: Served,
  userId: UserId,
  senderId: UserId,
): boolean {
  if (!userId || !member) return false
  return userId === member ? senderId !== member : senderId === member
}

export const countsAsServiceUnread = (conversation: Served, userId: UserId, message: ChatMessage): boolean =>
  !message.revoked_at &&
  message.moderation !== 'shadow' &&
  !isCheckinKind(message.kind) &&
  isFromOtherParty(conversation, userId, message.sender_user_id)
