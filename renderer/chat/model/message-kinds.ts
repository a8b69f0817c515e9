import type { MessageKind } from '@vostrala/api/records/chat'

export const unsupportedMessageText = '[暂不支持该消息类型，请更新至最新版本查看]'

interface KindTraits {
  /** The text for a message of this kind in the list of conversations. Null: the list shows the message's `body`. */
  preview: string | null
  /** `none` if the message needs no bubble, for example because its card has its own frame. */
  frame: 'bubble' | 'none'
  /** In whose name the message is shown, whoever has sent it. A message of the system is a plain line. */
  speaker: 'sender' | 'steward' | 'system'
}

/** Every kind that this client knows. */
const messageKinds: Record<MessageKind, KindTraits> = {
  text: { preview: null, frame: 'bubble', speaker: 'sender' },
  sticker: { preview: '[表情]', frame: 'bubble', speaker: 'sender' },
  system: { preview: null, frame: 'none', speaker: 'system' },
  dice: { preview: '[掷骰子]', frame: 'bubble', speaker: 'sender' },
  invite: { preview: '[房间邀请]', frame: 'bubble', speaker: 'sender' },
  image: { preview: '[图片]', frame: 'none', speaker: 'sender' },
  checkin_entry: { preview: '[每日签到]', frame: 'none', speaker: 'steward' },
  checkin: { preview: '[签到]', frame: 'bubble', speaker: 'sender' },
  checkin_result: { preview: '[签到结果]', frame: 'bubble', speaker: 'steward' },
  checkin_greeting: { preview: '[签到问候]', frame: 'bubble', speaker: 'steward' },
  checkin_reward: { preview: '[签到奖励]', frame: 'none', speaker: 'steward' },
  checkin_claim: { preview: '[确认领取]', frame: 'bubble', speaker: 'sender' },
  lucky_bag: { preview: '[福袋]', frame: 'none', speaker: 'steward' },
  lucky_bag_broadcast: { preview: '[福袋喜报]', frame: 'none', speaker: 'steward' },
  lucky_bag_fulfillment: { preview: '[福袋实物奖品]', frame: 'bubble', speaker: 'steward' },
}
const unknownKind: KindTraits = { preview: unsupportedMessageText, frame: 'bubble', speaker: 'sender' }

export const isKnownMessageKind = (kind: string): kind is MessageKind => Object.hasOwn(messageKinds, kind)

export const traitsOf = (kind: string): KindTraits =>
  isKnownMessageKind(kind) ? messageKinds[kind] : unknownKind

export type CheckinKind = Extract<MessageKind, `checkin${string}`>
export const isCheckinKind = (kind: string): kind is CheckinKind =>
  isKnownMessageKind(kind) && kind.startsWith('checkin')
