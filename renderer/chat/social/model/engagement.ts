import { onScopeDispose, readonly, ref, type Ref } from 'vue'
import { choosingFile } from '../../../ui'

/** So soon after the last word or message another may follow, and it is meant for the same people. */
const PAUSE_MS = 3000
/** What a press opens may take so long to appear. */
const OPENING_MS = 400

const DIALOGS = `dialog:modal, [role="dialog"], [${choosingFile}]`

/** Whether the user is in the middle of something in the layer. */
export function useEngagement(layer: Readonly<Ref<HTMLElement | null>>) {
  /** They write a message, or have opened a dialog. Another conversation that opens unasked waits for the end of that. */
  const isEngaged = ref(false)
  /** Where the user is. A dialog lies over that place, and leads back to it. */
  let place: Element | null = null
  let next: ReturnType<typeof setTimeout> | undefined

  /** The layer has no other text area. */
  const isComposer = (element: Element | null): element is HTMLTextAreaElement =>
    element instanceof HTMLTextAreaElement && !!layer.value?.contains(element)

  function look() {
    // A press has yet to land, and another conversation could take away what it lands on.
    if (document.querySelector(':active')) return
    const isOpen = document.querySelector(DIALOGS) !== null
    const isWritten = isComposer(place) && place.value.trim() !== ''
    isEngaged.value = !!layer.value?.contains(place) && (isOpen || isWritten)
  }

  function onAction({ target }: Event) {
    const focused = document.activeElement
    // Asked only when it changes: the search through the page would slow each key.
    const hasMoved = focused !== place && !document.querySelector('dialog:modal')
    if (hasMoved && !focused?.closest(DIALOGS)) place = focused
    const isChoosingFile = target instanceof Element && target.hasAttribute(choosingFile)
    if (isComposer(place) || isChoosingFile) isEngaged.value = true
    clearTimeout(next)
    next = setTimeout(look, isComposer(place) ? PAUSE_MS : OPENING_MS)
  }

  const listening = new AbortController()
  // Captured, because some dialogs keep such events to themselves.
  for (const action of ['focusin', 'focusout', 'click', 'input', 'change', 'cancel', 'keyup'])
    document.addEventListener(action, onAction, { signal: listening.signal, capture: true })
  onScopeDispose(() => {
    listening.abort()
    clearTimeout(next)
  })

  return { isEngaged: readonly(isEngaged), isCursorInComposer: () => isComposer(document.activeElement) }
}
