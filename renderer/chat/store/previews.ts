import type { Conversation } from '@vostrala/api/records/chat'
import { ref, shallowReactive } from 'vue'
import type { ChatState } from './state'

export type Previews = ReturnType<typeof createPreviews>

/** A club's channel that the user looks into without belonging to it stays out of the list. */
export function createPreviews(state: ChatState) {
  const { previewConversation } = state
  const temporary = shallowReactive(new Set<number>())
  /** The preview that is on screen; 0 for none. */
  const previewActive = ref(0)
  state.onReset(() => {
    temporary.clear()
    previewActive.value = 0
  })

  return {
    previewConversation,
    previewActive,
    openPreview(conversation: Conversation) {
      temporary.add(conversation.id)
      previewConversation.value = conversation
    },
    promotePreview(id: number) {
      temporary.delete(id)
      if (previewConversation.value?.id === id) previewConversation.value = null
    },
    isTemporary: (id: number) => temporary.has(id),
  }
}
