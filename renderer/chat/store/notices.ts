import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import type { MessageNotification } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { useActiveRoom } from '../../seat'
import {
  conversationAvatar,
  conversationLabel,
  countsAsServiceUnread,
  isCheckinKind,
  isFromOtherParty,
  isServiceKind,
  isServiceSteward,
  prefixSender,
  readableText,
} from '../model'
import type { Served } from '../model/service-sides'
import type { ChatStore } from './shared-store'
import { signedInUserId } from './state'

const CLUB_SOUND_PAUSE_MS = 5000

type Notice = Pick<MessageNotification, 'conversationId' | 'seq' | 'title' | 'body' | 'kind'>
type Sender = Pick<ChatMessage, 'sender_user_id' | 'sender_nickname'>

function noticeText({ kind, body }: ChatMessage): string {
  if (kind === 'image') return '[图片]'
  return kind === 'invite' ? '邀请你上车' : body || '发来一条新消息'
}

export type ChatNotices = ReturnType<typeof createChatNotices>

/** Decides which messages cause a desktop notification, with which text, and whether this page plays its sound. */
export function createChatNotices(chat: ChatStore, isEnabled: () => boolean, playSound: () => Promise<void>) {
  let lastClubSound = -Infinity

  const rowOf = (id: number) => chat.conversations.find((row) => row.id === id)
  const loadRow = (id: number, hint?: Served) => chat.loadConversations(true, hint && id)

  function isUnwanted(row: Conversation | undefined, { seq, kind }: Notice): boolean {
    if (!row) return false
    if (row.last_read_seq >= seq) return true
    // While the user is in a room, they are playing. A club's messages only disturb them if they are mentioned.
    return (
      row.kind === 'club' && (row.muted || (useActiveRoom().activeRoom.value !== null && kind !== 'mention'))
    )
  }

  function takeClubSound(notice: Notice): boolean {
    const row = rowOf(notice.conversationId)
    if (!row || isUnwanted(row, notice) || Date.now() - lastClubSound < CLUB_SOUND_PAUSE_MS) return false
    lastClubSound = Date.now()
    return true
  }

  async function showChatNotice(notice: Notice): Promise<void> {
    const userId = signedInUserId()
    const row = rowOf(notice.conversationId)
    if (!isEnabled() || userId === null || isUnwanted(row, notice)) return
    const ofClub = row?.kind === 'club'
    const silent = ofClub || (!!row && isServiceSteward(row))
    try {
      const avatarUrl = row ? conversationAvatar(row) : ''
      const shown = await bridge().notifications.show({ userId, ...notice, silent, avatarUrl })
      if (!shown || !silent || userId !== signedInUserId() || !isEnabled()) return
      if (!ofClub || takeClubSound(notice)) playSound().catch(() => {})
    } catch (error) {
      console.warn('[notifications] 桌面提醒发送失败', error)
    }
  }

  /** `hint` names the member of a service conversation. `ensuring` is the load of its row, if one is running. */
  async function notifyMessage(id: number, message: ChatMessage, hint?: Served, ensuring?: Promise<void>) {
    const userId = signedInUserId()
    const { mentions } = message
    if (isCheckinKind(message.kind) || !isEnabled() || userId === null) return
    // A mention is announced by its own push, `push.mention`.
    if (message.sender_user_id === userId || mentions.includes(userId)) return
    if (hint && !countsAsServiceUnread(hint, userId, message)) return
    if (!rowOf(id)) {
      try {
        await (ensuring ?? loadRow(id, hint))
      } catch {
        return
      }
    }

    const row = rowOf(id)
    if (userId !== signedInUserId() || !row || row.muted) return
    if (row.kind !== 'direct' && row.kind !== 'club' && !isServiceKind(row.kind)) return
    if (row.kind === 'club_service' && !countsAsServiceUnread(hint ?? row, userId, message)) return
    if (row.kind === 'club' && mentions.includes(0)) return
    await showChatNotice({
      conversationId: id,
      seq: message.seq,
      title: conversationLabel(row),
      body: prefixSender(row.kind, readableText(noticeText(message)), message),
      kind: message.kind === 'invite' ? 'invite' : 'message',
    })
  }

  async function notifyMention(id: number, seq: number, preview: string, sender: Sender, hint?: Served) {
    const userId = signedInUserId()
    if (!isEnabled() || (hint && !isFromOtherParty(hint, userId, sender.sender_user_id))) return
    if (!rowOf(id))
      await ((hint && chat.ensureConversation(id, true, false)) ?? loadRow(id, hint)).catch(() => {})

    const row = rowOf(id)
    if (userId !== signedInUserId()) return
    if (row?.kind === 'club_service' && !isFromOtherParty(hint ?? row, userId, sender.sender_user_id)) return
    await showChatNotice({
      conversationId: id,
      seq,
      title: row ? conversationLabel(row) : '有人 @ 了你',
      body: prefixSender(row?.kind, readableText(preview), sender),
      kind: 'mention',
    })
  }

  return { notifyMessage, notifyMention, forgetClubSound: () => void (lastClubSound = -Infinity) }
}
