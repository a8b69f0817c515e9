import type { Conversation } from '@vostrala/api/records/chat'
import { ref, shallowReactive } from 'vue'
import type { ChatState } from './state'

export type Previews = ReturnType<typeof createPreviews>

/** The channels of clubs that the user looks at without being a member. They aren't in the list of conversations. */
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
