import type { RoomMember } from '@vostrala/api/records/rooms'
import { computed } from 'vue'
import { useAccount } from '../../core/data'
import { useChat } from '../store'

export interface ChatPanelProps {
  conversationId: number
  /** The panel is on screen. */
  active: boolean
  /** The room in which the dice button rolls; without one there is no such button. */
  diceRoomId?: number
  /** The conversation's name, for the composer's placeholder. */
  targetLabel?: string
  /** The people who can be mentioned. Without this list, the server is asked. */
  members?: RoomMember[]
  canMentionAll?: boolean
  hideComposer?: boolean
  /** Why the user can't write here. Shown instead of the composer. */
  readonlyReason?: string
}

/** Returns what all parts of the panel's model work on: the conversation, its messages and the user. */
export function usePanelSubject(props: ChatPanelProps) {
  const chat = useChat()
  const account = useAccount()
  return {
    props,
    chat,
    me: computed(() => account.currentUser?.id ?? 0),
    conversation: computed(() => chat.conversations.find(({ id }) => id === props.conversationId)),
    list: computed(() => chat.listOf(props.conversationId)),
    canWrite: computed(() => !props.readonlyReason && !props.hideComposer),
  }
}

export type PanelSubject = ReturnType<typeof usePanelSubject>
