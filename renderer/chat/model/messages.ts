import { isId } from '@vostrala/api/id'
import type {
  ChatMessage,
  InvitePayload,
  MessageKind,
  MessagePayloads,
  StickerPayload,
} from '@vostrala/api/records/chat'

export const unsupportedMessageText = '[暂不支持该消息类型，请更新至最新版本查看]'

/** How the list names a last message of each kind; null shows its body. */
export const kindPreviews: Record<MessageKind, string | null> = {
  text: null,
  sticker: '[表情]',
  system: null,
  dice: '[掷骰子]',
  invite: '[房间邀请]',
  image: '[图片]',
  checkin_entry: '[每日签到]',
  checkin: '[签到]',
  checkin_result: '[签到结果]',
  checkin_greeting: '[签到问候]',
  checkin_reward: '[签到奖励]',
  checkin_claim: '[确认领取]',
  lucky_bag: '[福袋]',
  lucky_bag_broadcast: '[福袋喜报]',
  lucky_bag_fulfillment: '[福袋实物奖品]',
}

export const isKnownMessageKind = (kind: string): kind is MessageKind => Object.hasOwn(kindPreviews, kind)
export const isCheckinKind = (kind: string): boolean => isKnownMessageKind(kind) && kind.startsWith('checkin')

/** A tour's demo messages come without a payload. */
type Content = Pick<ChatMessage, 'kind'> & Partial<Pick<ChatMessage, 'payload' | 'revoked_at'>>

/** The payload when the message is of that kind, else an empty one. */
const payloadOf = <Kind extends MessageKind>(message: Content, kind: Kind) =>
  ((message.kind === kind && message.payload) || {}) as Partial<MessagePayloads[Kind]>

export function checkinMessageText(message: Content): string {
  switch (message.kind) {
    case 'checkin_entry':
      return '每日签到'
    case 'checkin':
      return '签到'
    case 'checkin_greeting':
    case 'checkin_reward':
    case 'checkin_claim':
      return typeof message.payload?.text === 'string' ? message.payload.text : ''
    case 'checkin_result': {
      const { recorded, monthly_count = 0, current_streak = 0 } = payloadOf(message, 'checkin_result')
      const outcome = recorded === true ? '签到成功！' : '今日已签到。'
      return `${outcome}本月累计 ${monthly_count} 天，已连续签到 ${current_streak} 天。`
    }
    default:
      return ''
  }
}

export type NameLookup = (userId: number) => string | null | undefined

const eventTexts = { join: '上车了', leave: '下车了', kick: '被移出了房间', stream: '设置了直播地址' }

export function systemEventText(message: Content, nameOf: NameLookup): string {
  const { event, user_id } = payloadOf(message, 'system')
  if (!event || !Object.hasOwn(eventTexts, event)) return ''
  return `${nameOf(Number(user_id ?? 0)) || '有人'} ${eventTexts[event]}`
}

/** Also for a revoked sticker: whoever draws it decides. */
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

/** What a conversation takes from the message that becomes its last. */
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
