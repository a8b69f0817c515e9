import type { ChatMessage } from '@vostrala/api/records/chat'
import { computed, ref, shallowRef } from 'vue'
import type { TeachingContext } from '../../teaching'
import { demoMessage, teachingMessages } from '../demo/chat'
import { demoName, SELF } from '../demo/people'
import { refused } from '../scope/guards'
import type { DemoMembers, TourWorld } from '../scope/world'

export function chatPanel(
  { state, conversations, guarded }: TourWorld,
  { props = {} }: TeachingContext,
): DemoMembers<'ChatPanel'> {
  const { direct, club, room } = conversations

  // The room's messages are in `state` instead, because the scope resets them for each step.
  const own = {
    [direct.id]: shallowRef(teachingMessages('direct')),
    [club.id]: shallowRef(teachingMessages('club')),
  }
  const id = () => Number(props.conversationId)
  const messages = () => own[id()] ?? state.messages
  const list = computed(() => messages().value)

  const draft = state.chatDraft
  const send = guarded(() => {
    if (!draft.value.trim()) return
    const count = list.value.length
    const sent = demoMessage({
      id: -200 - count,
      seq: count + 1,
      conversation_id: id(),
      body: draft.value,
      created_at: new Date().toISOString(),
    })
    messages().value = [...list.value, sent]
    draft.value = ''
  })

  const isMine = ({ sender_user_id }: ChatMessage) => sender_user_id === SELF
  const viewingPlayer = ref(0)

  return {
    me: ref(SELF),
    chat: { conversations: [room, club, direct], hasNewer: () => false, retry: refused },
    list,
    historyDividerIndex: ref(-1),
    onScroll() {},

    isMine,
    onRight: isMine,
    bodyOf: ({ body }: ChatMessage) => body,
    senderLabel: ({ sender_user_id }: ChatMessage) => demoName(sender_user_id ?? 0),
    chatTime: () => '刚刚',
    mentionsMe: () => false,
    canRevoke: () => false,
    stickerImage: () => '',
    imagePreviews: ref(new Map()),
    viewingPlayer,
    openPlayer: guarded(
      ({ sender_user_id }: ChatMessage) => void (viewingPlayer.value = sender_user_id ?? 0),
    ),

    draft,
    draftView: computed(() => ({ text: draft.value })),
    composerPlaceholder: computed(() => (id() === room.id ? '和房间成员说点什么…' : '给队友发条消息…')),
    onInput: guarded(({ target }: Event) => void (draft.value = (target as HTMLTextAreaElement).value)),
    onComposerKeydown: guarded((event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault()),
    focusComposer() {},
    typingStatus: ref({ names: '', action: '', full: '' }),
    send,
  }
}
