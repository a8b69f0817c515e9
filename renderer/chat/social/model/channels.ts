import type { Conversation } from '@vostrala/api/records/chat'
import { formatDate, formatTime } from '../../../core/format'
import { useActiveRoom } from '../../../seat'
import type { IconName } from '../../../ui'
import { hasMention, isServiceKind, isServiceSteward } from '../../model'

/** Where a conversation is listed: with the active room, under 管家 or under 聊天. */
export type SocialChannel = 'room' | 'club_service' | 'chat'

export const isActiveRoom = ({ kind, room_id }: Conversation): boolean =>
  kind === 'room' && room_id === useActiveRoom().activeRoom.value?.id

/** Whether the user answers for a club in this conversation. False for the user's own questions to a club's staff. */
export const isStewardSideConversation = (conversation: Conversation): boolean =>
  conversation.kind === 'club_ai_consult' || isServiceSteward(conversation)

export function channelOf(conversation: Conversation | null | undefined): SocialChannel {
  if (conversation && isActiveRoom(conversation)) return 'room'
  return conversation?.kind === 'club_service' && !isServiceSteward(conversation) ? 'club_service' : 'chat'
}

export function attentionMark(conversations: Conversation[]): '@' | '·' | '' {
  if (conversations.some((conversation) => hasMention(conversation))) return '@'
  return conversations.some(({ muted, unread }) => !muted && unread > 0) ? '·' : ''
}

export function iconOf({ kind }: Conversation): IconName {
  if (kind === 'direct') return 'user'
  return kind === 'club' || isServiceKind(kind) ? 'club' : 'door'
}

const kindNames: Partial<Record<Conversation['kind'], string>> = {
  direct: '私聊',
  club_ai_consult: '管家私聊',
  club_service: '管家服务',
  club: '俱乐部',
}
export const kindOf = ({ kind }: Conversation): string => kindNames[kind] ?? '房间'

export const initial = (text: string): string => [...text.trim()][0] ?? '聊'

/** The time of day for today, else month and day. */
export function timeOf(time: string | null, today: number): string {
  const day = formatDate(time)
  if (!time || !day) return ''
  if (day === formatDate(today)) return formatTime(time)
  return new Date(time).toLocaleDateString('zh-CN', { month: 'numeric', day: 'numeric' })
}
