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

/** Sets the conversation that the user can see, or null. Its messages cause no notifications. */
export function setChatNoticeView(conversationId: number | null): void {
  onScreen.value = conversationId
  bridge().notifications.view(conversationId)
}

/** Whether the conversation has an unsent draft. */
export const hasDraft = (conversationId: number): boolean =>
  Boolean(useWorkspace().chatDrafts[conversationId]?.trim())

const useStore = defineStore('chat', () => {
  const { activeRoom } = useActiveRoom()
  /**
   * Whether a conversation must leave the list. A room's conversation does when the user has left the room, but not
   * while it is on screen or has an unsent draft.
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
