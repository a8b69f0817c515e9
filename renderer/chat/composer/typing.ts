import type { ConversationParticipant } from '@vostrala/api/records/chat'
import { computed, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { lookupPeople } from '../../core/directories'
import { socketReady, socketSend } from '../../core/socket'
import { displayName } from '../../people'
import type { PanelSubject } from '../panel/subject'

const SIGNAL_GAP_MS = 3000
const STEWARD = 0

/** Lists who else is typing, and tells the others that the user is typing. */
export function useTyping({ props, chat, me, conversation }: PanelSubject) {
  const isService = computed(() => conversation.value?.kind === 'club_service')

  /** The names of a service conversation's participants. The directory often doesn't know a club's staff. */
  const participants = shallowRef<ConversationParticipant[]>([])
  const loads = useLatest()
  watch(
    [() => props.conversationId, isService],
    async ([id]) => {
      const load = loads.begin()
      participants.value = []
      if (!isService.value) return
      const reply = await api.listConversationParticipants(id).catch(() => null)
      if (!load.aborted && reply) participants.value = reply.items
    },
    { immediate: true },
  )

  // The directory may not know a member who hasn't written here yet, so the names are requested.
  watch(
    () => (isService.value ? [] : chat.typingUsers(props.conversationId)),
    (ids) => lookupPeople(ids),
  )

  const nameOf = (id: number) =>
    id === STEWARD
      ? '管家'
      : displayName(id, participants.value.find(({ user_id }) => user_id === id)?.nickname)

  const typingNames = computed(() =>
    chat
      .typingUsers(props.conversationId)
      .filter((id) => (id === STEWARD ? isService.value : id !== me.value))
      .map(nameOf),
  )

  const typingStatus = computed(() => {
    const names = typingNames.value
    const verb = isService.value ? '正在回复…' : '正在输入…'
    const full = `${names.join('、')} ${verb}`
    return names.length > 2
      ? { names: names[0]!, action: `等 ${names.length} 人${verb}`, full }
      : { names: names.join('、'), action: verb, full }
  })

  let lastSignal = -Infinity
  function signalTyping() {
    if (!socketReady.value || Date.now() - lastSignal <= SIGNAL_GAP_MS) return
    lastSignal = Date.now()
    socketSend('rt.conv.typing', { conversation_id: props.conversationId })
  }

  return { typingNames, typingStatus, signalTyping }
}
