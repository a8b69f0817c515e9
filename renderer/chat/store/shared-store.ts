import type { Conversation } from '@vostrala/api/records/chat'
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { bridge } from '../../core/bridge'
import { onAccountReset, storeContainer } from '../../core/data'
import { onlineSessionSince } from '../../core/request'
import { useWorkspace } from '../../core/workspace'
import { useActiveRoom } from '../../seat'
import { bridgeChatCache } from './cache'
import { createChatStore } from './chat-store'
import { currentTransport } from './transport'

const onScreen = ref<number | null>(null)

export const conversationOnScreen = (): number | null => onScreen.value

/** The conversation that the user has before them, or null: its messages need no notice. */
export function setChatNoticeView(conversationId: number | null): void {
  onScreen.value = conversationId
  bridge().notifications.view(conversationId)
}

/** The user has written something here and not sent it. */
export const hasDraft = (conversationId: number): boolean =>
  Boolean(useWorkspace().chatDrafts[conversationId]?.trim())

const useStore = defineStore('chat', () => {
  const { activeRoom } = useActiveRoom()
  /**
   * A room's conversation ends with the user's stay in the room, but never while they have it before them or have left
   * words in it.
   */
  const isOver = ({ id, kind, room_id }: Conversation) =>
    kind === 'room' && room_id !== activeRoom.value?.id && id !== onScreen.value && !hasDraft(id)
  const store = createChatStore(currentTransport, bridgeChatCache, () => onlineSessionSince.value, isOver)
  watch([() => activeRoom.value?.id, onScreen], store.dropEnded)
  onAccountReset(store.reset)
  return store
})

/** The `chat` store; `storeToRefs` gives its values as references. */
export const useChat = () => useStore(storeContainer)
export type ChatStore = ReturnType<typeof useChat>
