import type { ChatMessage } from '@vostrala/api/records/chat'
import { stickerUrl } from '../../core/catalog'
import { displayName } from '../../people'
import {
  checkinMessageText,
  diceValueOf,
  inviteOf,
  isCheckinKind,
  isKnownMessageKind,
  renderMentionText,
  stickerOf,
  systemEventText,
  unsupportedMessageText,
} from '../model'

const PREVIEW_LENGTH = 60
const standIns: Record<string, string> = { sticker: '[表情]', image: '[图片]', invite: '[房间邀请]' }

/** The message in words. */
export function bodyOf(message: ChatMessage): string {
  const { kind } = message
  if (message.revoked_at) return '消息已撤回'
  if (!isKnownMessageKind(kind)) return unsupportedMessageText
  if (kind === 'system') return systemEventText(message, displayName)
  if (isCheckinKind(kind)) return checkinMessageText(message)
  return standIns[kind] ?? renderMentionText(message.body, displayName)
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
