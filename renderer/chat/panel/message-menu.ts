import type { ChatMessage } from '@vostrala/api/records/chat'
import type { PopupMenuItem } from '../../../bridge'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { inTime } from '../../core/request'
import { bodyOf, senderLabel } from './message-texts'
import { canReport } from './report'
import type { PanelSubject } from './subject'

/** The menu must open soon after the click. It waits this long for the mention check, then opens without a mention. */
const MENTION_CHECK_MS = 2000

interface MessageActions {
  canRevoke(message: ChatMessage): boolean
  revoke(message: ChatMessage): void
  openReport(message: ChatMessage): void
  openPlayer(message: ChatMessage): void
  appendMention(userId: number): void
}

function selectedTextIn(element: EventTarget | null): string {
  const selection = window.getSelection()
  if (!selection || selection.isCollapsed || !(element instanceof Node)) return ''
  return selection.getRangeAt(0).intersectsNode(element) ? selection.toString() : ''
}

/** The menu behind a right click on a message or on its avatar. */
export function useMessageMenu({ props, me, conversation, canWrite }: PanelSubject, actions: MessageActions) {
  async function canMention(sender: number | null): Promise<boolean> {
    if (!sender || sender === me.value || !canWrite.value) return false
    const isSender = ({ user_id }: { user_id: number }) => user_id === sender
    if (props.members) return props.members.some(isSender)
    if (conversation.value?.kind !== 'club') return false
    return inTime(api.listMentionMembers(props.conversationId, { user_id: sender }), MENTION_CHECK_MS).then(
      ({ items }) => items.some(isSender),
      () => false,
    )
  }

  return async function openMessageMenu(event: MouseEvent, message: ChatMessage, fromAvatar = false) {
    event.preventDefault()
    const [conversationId, user] = [props.conversationId, me.value]
    const stillHere = () => conversationId === props.conversationId && user === me.value
    const selected = fromAvatar ? '' : selectedTextIn(event.currentTarget)
    const sender = message.sender_user_id
    const { app } = bridge()

    const items: PopupMenuItem[] = []
    const runs = new Map<string | null, () => unknown>()
    function offer(id: string, label: string, run: () => unknown) {
      items.push({ id, label })
      runs.set(id, run)
    }

    if (selected) offer('copy-selection', '复制', () => app.copyText(selected))
    else if (!fromAvatar && message.kind === 'text' && !message.revoked_at)
      offer('copy', '复制', () => app.copyText(bodyOf(message)))
    if (await canMention(sender))
      offer('mention', `@${senderLabel(message)}`, () => actions.appendMention(sender!))
    if (sender) offer('profile', '查看资料', () => actions.openPlayer(message))
    const revocable = !fromAvatar && actions.canRevoke(message)
    const reportable = !fromAvatar && canReport(message, user)
    if (items.length > 0 && (revocable || reportable)) items.push({ type: 'separator' })
    if (revocable) offer('revoke', '撤回', () => actions.revoke(message))
    if (reportable) offer('report', '举报', () => actions.openReport(message))

    if (!stillHere() || items.length === 0) return
    const chosen = await app.popupMenu(items)
    if (stillHere()) await runs.get(chosen)?.()
  }
}
