import { computed, onScopeDispose, readonly, ref, shallowRef, watch, type Ref } from 'vue'

/** So soon after the last word or message another may follow, and it is meant for the same people. */
const PAUSE_MS = 3000
const LOOK_MS = 100

const writing = ref(false)
const composer = shallowRef<HTMLElement | null>(null)

/** The user is in the middle of a message. Another conversation that opens unasked waits until it is sent or left. */
export const isWriting = readonly(writing)

export const isCursorInComposer = (): boolean =>
  composer.value !== null && document.activeElement === composer.value

/** A dialog gives the cursor back, and a press that has yet to land would miss what moves away under it. */
const isCursorLent = () =>
  document.querySelector(':active, dialog:modal') !== null ||
  Boolean(document.activeElement?.closest('dialog, [role="dialog"]'))

/** Whether the text box has the cursor, or has only lent it. */
function useCursor(box: Readonly<Ref<HTMLElement | null>>) {
  const held = ref(false)
  watch(
    box,
    (element, _before, onCleanup) => {
      composer.value = element
      held.value = isCursorInComposer()
      if (!element) return
      const mounted = new AbortController()
      const { signal } = mounted
      let search: ReturnType<typeof setInterval> | undefined
      function look() {
        // The window may have lost the focus, and then the box still has the cursor.
        held.value = isCursorInComposer() || isCursorLent()
        if (isCursorInComposer() || !held.value) clearInterval(search)
      }
      function lookOut() {
        clearInterval(search)
        search = setInterval(look, LOOK_MS)
      }
      element.addEventListener('focus', look, { signal })
      element.addEventListener('blur', lookOut, { signal })
      onCleanup(() => {
        clearInterval(search)
        mounted.abort()
      })
    },
    { immediate: true },
  )
  return held
}

/** `isBusy`: the conversation has a dialog open. */
export function watchWriting(
  box: Readonly<Ref<HTMLElement | null>>,
  draft: Readonly<Ref<string>>,
  isBusy: () => boolean,
): void {
  const cursor = useCursor(box)
  const lately = ref(false)
  watch(
    [cursor, draft],
    (_now, _before, onCleanup) => {
      lately.value = true
      const pause = setTimeout(() => (lately.value = false), PAUSE_MS)
      onCleanup(() => clearTimeout(pause))
    },
    { flush: 'sync' },
  )
  const now = computed(() => isBusy() || (cursor.value && (lately.value || draft.value.trim() !== '')))
  watch(now, (is) => (writing.value = is), { immediate: true, flush: 'sync' })
  onScopeDispose(() => {
    writing.value = false
    composer.value = null
  })
}
