/*
 * Turns the chat's socket pushes into calls on the chat store and the notification code. A push
 * must first name a valid conversation and get past the check for previews; then its type selects
 * the store methods to call. Loads and notifications are started without being awaited, so the
 * handler returns before they end. It keeps no state of its own.
 */
import { isId } from '@vostrala/api/id'
import type { ChatMessage } from '@vostrala/api/records/chat'
import type { Push } from '@vostrala/ws-protocol'
import { readMessage } from '../../core/api/chat-replies'
import { bridge } from '../../core/bridge'
import type { ChatNotices } from './notices'
import { refreshAfterCheckin } from './outbox'
import type { ConversationSettings } from './rows'
import type { ChatStore } from './shared-store'
import { signedInUserId } from './state'
import { AI_STEWARD, type StewardToolStep } from './typing'

export type ChatPush = Push<
  | `push.${'message' | 'message.revoked' | 'mention' | 'typing' | 'steward.typing'}`
  | `push.conv.${'read' | 'settings' | 'left'}`
>

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

/**
 * A missing step is read as an empty object, so the check of `id` rejects it instead of the
 * destructuring throwing. An absent or empty `done_label` falls back to `label`, so a finished
 * step still has a text.
 */
function readToolStep(value: unknown): StewardToolStep | null {
  const { id, tool, label, done_label, state } = (value ?? {}) as Record<string, unknown>
  if (typeof id !== 'string' || typeof label !== 'string') return null
  if (state !== 'running' && state !== 'done' && state !== 'error') return null
  return { id, tool: textOf(tool), label, doneLabel: textOf(done_label) || label, state }
}

export function handleChatPush(chat: ChatStore, notices: ChatNotices, push: ChatPush): void {
  const { type, conversation_id: id, service_member_user_id: member } = push
  if (!isId(id)) return
  // A previewed conversation takes pushes only while it is on screen, and a mention in it is
  // dropped even then.
  if (chat.isTemporary(id) && (chat.previewActive !== id || type === 'push.mention')) return
  // Only set for a service conversation. It names the member even before the conversation's row is loaded.
  const hint = isId(member) ? { service_member_user_id: member } : undefined

  switch (type) {
    case 'push.message': {
      const message = readMessage(push.message as ChatMessage)
      // This is a promise only if a service conversation's row is missing and gets loaded alone.
      // For other conversations the load may still start, but there is nothing to wait for.
      const ensuring = chat.ensureConversation(id, !!hint)
      chat.bumpConversation(id, message)
      void chat.applyPush(id, message)
      void notices.notifyMessage(id, message, hint, ensuring)
      // The user may have checked in on another device. Then the card here must not ask them to check in again.
      if (message.kind === 'checkin' && message.sender_user_id === signedInUserId())
        void refreshAfterCheckin()
      break
    }
    case 'push.message.revoked':
      if (isId(push.message_id)) chat.applyRevoked(id, push.message_id)
      if (hint) void chat.ensureConversation(id, true)
      break
    case 'push.conv.read':
      if (!isId(push.last_read_seq)) break
      chat.applyRead(id, push.last_read_seq)
      if (hint) void chat.ensureConversation(id, true)
      bridge().notifications.read(id, push.last_read_seq)
      break
    case 'push.conv.left':
      chat.applyLeft(id)
      break
    case 'push.conv.settings':
      // In `applySettings`, a null or absent `muted` or `pinned` keeps the row's value, whereas a
      // null `ai_paused_until` is stored.
      chat.applySettings(id, push as ConversationSettings)
      break
    case 'push.typing':
      if (typeof push.user_id === 'number') chat.applyTyping(id, push.user_id)
      break
    case 'push.steward.typing': {
      if (push.active === false) chat.stopTyping(id, AI_STEWARD)
      // A tool step counts only together with `active: true`, and the typing mark is set before
      // the step is added.
      if (push.active !== true) break
      chat.applyTyping(id, AI_STEWARD)
      const step = readToolStep(push.tool_step)
      if (step) chat.applyStewardToolStep(id, step)
      break
    }
    case 'push.mention': {
      const from = typeof push.from_user_id === 'number' ? push.from_user_id : null
      const sender = { sender_user_id: from, sender_nickname: textOf(push.from_nickname) }
      if (from !== signedInUserId())
        void notices.notifyMention(id, Number(push.seq), textOf(push.preview), sender, hint)
    }
  }
}
