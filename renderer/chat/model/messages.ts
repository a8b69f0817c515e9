import { isId } from '@vostrala/api/id'
import type {
  ChatMessage,
  InvitePayload,
  MessageKind,
  MessagePayloads,
  StickerPayload,
} from '@vostrala/api/records/chat'
import { isCheckinKind, type CheckinKind } from './message-kinds'

/** `payload` is optional, because the demo messages of a tour have none. */
type Content = Pick<ChatMessage, 'kind'> & Partial<Pick<ChatMessage, 'payload' | 'revoked_at'>>

/** Returns the message's payload, or an empty object if the message is of another kind. */
const payloadOf = <Kind extends MessageKind>(message: Content, kind: Kind) =>
  ((message.kind === kind && message.payload) || {}) as Partial<MessagePayloads[Kind]>

const ownText = ({ payload }: Content) => (typeof payload?.text === 'string' ? payload.text : '')

const checkinTexts: Record<CheckinKind, (message: Content) => string> = {
  checkin_entry: () => '每日签到',
  checkin: () => '签到',
  checkin_greeting: ownText,
  checkin_reward: ownText,
  checkin_claim: ownText,
  checkin_result(message) {
    const { recorded, monthly_count = 0, current_streak = 0 } = payloadOf(message, 'checkin_result')
    const outcome = recorded === true ? '签到成功！' : '今日已签到。'
    return `${outcome}本月累计 ${monthly_count} 天，已连续签到 ${current_streak} 天。`
  },
}

export const checkinMessageText = (message: Content): string =>
  isCheckinKind(message.kind) ? checkinTexts[message.kind](message) : ''

export type NameLookup = (userId: number) => string | null | undefined

const eventTexts = { join: '上车了', leave: '下车了', kick: '被移出了房间', stream: '设置了直播地址' }

export function systemEventText(message: Content, nameOf: NameLookup): string {
  const { event, user_id } = payloadOf(message, 'system')
  if (!event || !Object.hasOwn(eventTexts, event)) return ''
  return `${nameOf(Number(user_id ?? 0)) || '有人'} ${eventTexts[event]}`
}

/** Returns the sticker even if the message is revoked. The caller has to check that. */
export function stickerOf(message: Content): StickerPayload | null {
  const { pack, id } = payloadOf(message, 'sticker')
  return typeof pack === 'string' && typeof id === 'number' ? { pack, id } : null
}

export function diceValueOf(message: Content): number | null {
  const { value } = payloadOf(message, 'dice')
  return !message.revoked_at && isId(value) && value <= 6 ? value : null
}

export function inviteOf(message: Content): InvitePayload | null {
  const { room_id, code } = payloadOf(message, 'invite')
  return !message.revoked_at && isId(room_id) && typeof code === 'string' && code ? { room_id, code } : null
}

/** Returns the fields in which a conversation describes its last message. */
export const lastMessageFields = (message: ChatMessage) => ({
  last_message_at: message.created_at,
  last_body: message.body,
  last_kind: message.kind,
  last_sender_user_id: message.sender_user_id,
  last_sender_is_steward: message.sender_is_steward ?? false,
})

export function classifySeq(localMax: number, seq: number): 'duplicate' | 'append' | 'gap' {
  if (seq <= localMax) return 'duplicate'
  return seq === localMax + 1 ? 'append' : 'gap'
}
