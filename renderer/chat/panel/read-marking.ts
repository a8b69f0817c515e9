import { computed, onMounted, onScopeDispose, ref, watch, type Ref } from 'vue'
import { retryWithBackoff } from '../model'
import type { PanelSubject } from './subject'

/** One visit of the panel to a conversation. `signal` is aborted when the visit ends, which also ends its requests. */
export interface LoadContext {
  conversationId: number
  signal: AbortSignal
  reading?: boolean
  readAgain?: boolean
}

/** Whether the user is looking at this window. */
export function useWindowFocus(): Readonly<Ref<boolean>> {
  const read = () => document.hasFocus() && !document.hidden
  const focused = ref(read())
  const update = () => (focused.value = read())
  const mounted = new AbortController()
  onMounted(() => {
    const { signal } = mounted
    window.addEventListener('focus', update, { signal })
    window.addEventListener('blur', update, { signal })
    document.addEventListener('visibilitychange', update, { signal })
    update()
  })
  onScopeDispose(() => mounted.abort())
  return focused
}

/** Marks messages as read on the server, but only while the panel is on screen and the window has the focus. */
export function useReadMarking(
  { props, chat, conversation }: PanelSubject,
  context: Readonly<Ref<LoadContext | undefined>>,
  focused: Readonly<Ref<boolean>>,
) {
  const foreground = computed(() => props.active && focused.value)

  async function markRead() {
    const own = context.value
    if (!own || own.signal.aborted || !foreground.value) return
    own.readAgain = true
    if (own.reading) return
    own.reading = true
    try {
      while (own.readAgain && foreground.value) {
        own.readAgain = false
        await retryWithBackoff(async () => {
          if (!foreground.value) throw new DOMException('聊天不在前台', 'AbortError')
          await chat.markRead(own.conversationId)
        }, own.signal)
      }
    } catch {
      // The mark is sent again with the next message, or when the user returns to the window.
    } finally {
      own.reading = false
    }
  }

  watch(
    [foreground, context, () => conversation.value?.last_seq, () => conversation.value?.unread],
    ([, , , unread], [wasForeground]) => {
      if (unread || !wasForeground) void markRead()
    },
    { flush: 'sync' },
  )

  return markRead
}
