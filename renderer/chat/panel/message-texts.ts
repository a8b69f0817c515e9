import type { ChatMessage, MessageKind } from '@vostrala/api/records/chat'
import { stickerUrl } from '../../core/catalog'
import { displayName } from '../../people'
import {
  checkinMessageText,
  diceValueOf,
  inviteOf,
  isKnownMessageKind,
  renderMentionText,
  stickerOf,
  systemEventText,
  traitsOf,
  unsupportedMessageText,
} from '../model'

const PREVIEW_LENGTH = 60

type Words = (message: ChatMessage) => string
const written: Words = ({ body }) => renderMentionText(body, displayName)
const named: Words = ({ kind }) => traitsOf(kind).preview ?? ''

const words: Record<MessageKind, Words> = {
  text: written,
  sticker: named,
  system: (message) => systemEventText(message, displayName),
  dice: written,
  invite: named,
  image: named,
  checkin_entry: checkinMessageText,
  checkin: checkinMessageText,
  checkin_result: checkinMessageText,
  checkin_greeting: checkinMessageText,
  checkin_reward: checkinMessageText,
  checkin_claim: checkinMessageText,
  lucky_bag: written,
  lucky_bag_broadcast: written,
  lucky_bag_fulfillment: written,
}

/** The message in words. */
export function bodyOf(message: ChatMessage): string {
  if (message.revoked_at) return '消息已撤回'
  return isKnownMessageKind(message.kind) ? words[message.kind](message) : unsupportedMessageText
}

export const senderLabel = (message: ChatMessage): string => displayName(message.sender_user_id ?? 0)

export function stickerImage(message: ChatMessage): string {
  const sticker = message.revoked_at ? null : stickerOf(message)
  return sticker ? stickerUrl(sticker.pack, sticker.id) : ''
}

/** The message in one line. */
export function previewOf(message: ChatMessage): string {
  const value = diceValueOf(message)
  const invite = inviteOf(message)
  if (value) return `掷出了 ${value} 点`
  if (invite) return `房间邀请 · 房间号 ${invite.code}`
  if (message.kind === 'dice' && !message.revoked_at) return '[掷骰子]'
  const body = bodyOf(message)
  return body.length > PREVIEW_LENGTH ? `${body.slice(0, PREVIEW_LENGTH)}…` : body
}
