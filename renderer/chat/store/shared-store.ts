import { defineStore } from 'pinia'
import { bridge } from '../../core/bridge'
import { onAccountReset, storeContainer } from '../../core/data'
import { onlineSessionSince } from '../../core/request'
import { bridgeChatCache } from './cache'
import { createChatStore } from './chat-store'
import { currentTransport } from './transport'

let onScreen: number | null = null

export const conversationOnScreen = (): number | null => onScreen

/** The conversation that the user has before them, or null: its messages need no notice. */
export function setChatNoticeView(conversationId: number | null): void {
  onScreen = conversationId
  bridge().notifications.view(conversationId)
}

const useStore = defineStore('chat', () => {
  const store = createChatStore(currentTransport, bridgeChatCache, () => onlineSessionSince.value)
  onAccountReset(store.reset)
  return store
})

/** The `chat` store; `storeToRefs` gives its values as references. */
export const useChat = () => useStore(storeContainer)
export type ChatStore = ReturnType<typeof useChat>
