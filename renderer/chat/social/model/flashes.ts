/*
 * Keeps a reactive map from conversation id to the kind of its running flash, with one timer per
 * id that removes the entry when its time is up. A flash starts from the store's `lastBumped` or
 * from a direct call. All of them end when the account changes or the scope is disposed.
 */
import { onScopeDispose, reactive, watch } from 'vue'
import { accountEpoch } from '../../../core/data'
import { useChat } from '../../store'

type ConversationFlash = 'new' | 'silent' | 'locate'

const DURATIONS_MS = { new: 1150, silent: 1150, locate: 1400 }

/** Highlights a row for a moment when a new message has moved it, or when the list has scrolled to it. */
export function useFlashes() {
  const chat = useChat()
  const flashingConversations = reactive<Record<number, ConversationFlash>>({})
  const timers = new Map<number, ReturnType<typeof setTimeout>>()

  function end(id: number) {
    clearTimeout(timers.get(id))
    timers.delete(id)
    delete flashingConversations[id]
  }

  function triggerConversationFlash(id: number, kind: ConversationFlash) {
    // Ends the earlier flash first, because its timer would otherwise cut the new one short.
    end(id)
    flashingConversations[id] = kind
    timers.set(id, setTimeout(end, DURATIONS_MS[kind], id))
  }

  function endAll() {
    for (const id of timers.keys()) end(id)
  }

  // The sync flush gives each of several bumps in the same tick its flash. A later flush would see
  // only the last.
  watch(
    () => chat.lastBumped,
    (bumped) => bumped && triggerConversationFlash(bumped.id, bumped.kind),
    { flush: 'sync' },
  )
  watch(accountEpoch, endAll)
  onScopeDispose(endAll)

  return { flashingConversations, triggerConversationFlash }
}
