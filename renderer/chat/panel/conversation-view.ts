import type { ChatMessage } from '@vostrala/api/records/chat'
import { computed, ref, shallowReactive, shallowRef } from 'vue'
import { formatSmartTime } from '../../core/format'
import { useToday } from '../../ui'
import { useComposer } from '../composer/composer-model'
import { myMessageSide } from '../composer/preferences'
import { viewableImages } from '../model'
import { useHistory } from './history'
import { useMessageMenu } from './message-menu'
import { bodyOf, senderLabel, stickerImage } from './message-texts'
import { useReport } from './report'
import { useRevoke } from './revoke'
import { usePanelSubject, type ChatPanelProps } from './subject'

/** Everything that the chat panel shows and does. */
export function useConversationView(props: ChatPanelProps) {
  const subject = usePanelSubject(props)
  const { chat, me, list } = subject
  const history = useHistory(subject)
  const { appendMention, ...composer } = useComposer(subject, history.jumpToLatest)
  const revoke = useRevoke(subject)
  const report = useReport()

  const viewingPlayer = ref(0)
  function openPlayer(message: ChatMessage) {
    if (message.sender_user_id) viewingPlayer.value = message.sender_user_id
  }

  const imagePreviews = shallowReactive(new Map<number, string>())
  function updateImagePreview(messageId: number, url: string) {
    if (url) imagePreviews.set(messageId, url)
    else imagePreviews.delete(messageId)
  }

  /** Changes at midnight. Otherwise a chat left open overnight would show yesterday's messages as today's. */
  const today = useToday()
  const isMine = (message: ChatMessage) => message.sender_user_id === me.value

  return {
    ...history,
    ...composer,
    ...revoke,
    ...report,
    chat,
    me,
    list,
    historyDividerIndex: computed(() => chat.historyDividerIndex(props.conversationId)),
    gallery: computed(() => viewableImages(list.value)),
    imageViewer: shallowRef<{ open(messageId: number): unknown } | null>(null),
    imagePreviews,
    updateImagePreview,
    viewingPlayer,
    openPlayer,
    openMessageMenu: useMessageMenu(subject, { ...revoke, ...report, openPlayer, appendMention }),
    isMine,
    onRight: (message: ChatMessage) => isMine(message) && myMessageSide.value === 'right',
    mentionsMe: (message: ChatMessage) => message.mentions.some((id) => id === 0 || id === me.value),
    bodyOf,
    senderLabel,
    stickerImage,
    chatTime: (time: string) => formatSmartTime(time, today.value),
  }
}
