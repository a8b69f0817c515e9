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
  /** Who can be mentioned, where the server need not be asked. */
  members?: RoomMember[]
  canMentionAll?: boolean
  hideComposer?: boolean
  /** Stands in place of the composer. */
  readonlyReason?: string
}

/** What every piece of the panel's model is about: this conversation, as this user has it. */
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
