import type { ChatMessage } from '@vostrala/api/records/chat'
import { ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { isCheckinKind } from '../model'
import type { PanelSubject } from './subject'

const WINDOW_MS = 120_000

/** Senders may revoke their messages for two minutes. Agents of the conversation's club may revoke any, at any time. */
export function useRevoke({ props, chat, me, conversation, list }: PanelSubject) {
  const revoking = shallowRef<{ conversationId: number; message: ChatMessage } | null>(null)
  const isAgent = ref(false)
  const checks = useLatest()

  watch(
    [
      () => props.conversationId,
      me,
      () => conversation.value?.kind,
      () => conversation.value?.club_id,
      () => conversation.value?.room_id,
    ],
    async () => {
      const check = checks.begin()
      revoking.value = null
      isAgent.value = false
      if (!conversation.value || !me.value) return
      const answer = await api.isAgentOfConversationClub(conversation.value).catch(() => false)
      if (!check.aborted) isAgent.value = answer
    },
    { immediate: true },
  )

  const timeLeft = (message: ChatMessage) =>
    message.sender_user_id === me.value ? Date.parse(message.created_at) + WINDOW_MS - Date.now() : 0

  /** Incremented when a message's two minutes are over, so that its row removes the button. */
  const expiries = ref(0)
  watch(
    [list, expiries],
    (_now, _before, onCleanup) => {
      const running = list.value.map(timeLeft).filter((left) => left > 0)
      if (running.length === 0) return
      const timer = setTimeout(() => (expiries.value += 1), Math.min(WINDOW_MS, ...running))
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )

  function canRevoke(message: ChatMessage): boolean {
    if (isCheckinKind(message.kind) || message.id <= 0 || !message.sender_user_id || message.revoked_at)
      return false
    if (isAgent.value) return true
    const inTime = timeLeft(message) > 0
    // Only rows that still have time left depend on `expiries`. The others needn't be redrawn.
    if (inTime) void expiries.value
    return inTime
  }

  function revoke(message: ChatMessage) {
    if (canRevoke(message)) revoking.value = { conversationId: props.conversationId, message }
  }

  async function confirmRevoke() {
    if (revoking.value) await chat.revoke(revoking.value.conversationId, revoking.value.message.id)
  }

  return { revoking, canRevoke, revoke, confirmRevoke }
}
