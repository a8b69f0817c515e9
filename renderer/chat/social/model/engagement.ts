import { onScopeDispose, readonly, ref, type Ref } from 'vue'
import { choosingFile } from '../../../ui'

/** After typing or sending, the user may go on writing to the same people within this time. */
const PAUSE_MS = 3000
/** A dialog may take this long to appear after the click that opens it. */
const OPENING_MS = 400

const DIALOGS = `dialog:modal, [role="dialog"], [${choosingFile}]`

/** Finds out whether the user is writing a message in the layer or has opened a dialog there. */
export function useEngagement(layer: Readonly<Ref<HTMLElement | null>>) {
  /** True while the user writes or has a dialog open. A conversation that opens by itself waits until this is false. */
  const isEngaged = ref(false)
  /** The element with the focus. A dialog doesn't count, because the focus returns from it to this element. */
  let place: Element | null = null
  let next: ReturnType<typeof setTimeout> | undefined

  /** The composer is the only text area in the layer. */
  const isComposer = (element: Element | null): element is HTMLTextAreaElement =>
    element instanceof HTMLTextAreaElement && !!layer.value?.contains(element)

  function look() {
    // The mouse button is still down. Another conversation could remove the pressed element before the click.
    if (document.querySelector(':active')) return
    const isOpen = document.querySelector(DIALOGS) !== null
    const isWritten = isComposer(place) && place.value.trim() !== ''
    isEngaged.value = !!layer.value?.contains(place) && (isOpen || isWritten)
  }

  function onAction({ target }: Event) {
    const focused = document.activeElement
    // The page is only searched for dialogs if the focus has changed. At every key press, this would slow down typing.
    const hasMoved = focused !== place && !document.querySelector('dialog:modal')
    if (hasMoved && !focused?.closest(DIALOGS)) place = focused
    const isChoosingFile = target instanceof Element && target.hasAttribute(choosingFile)
    if (isComposer(place) || isChoosingFile) isEngaged.value = true
    clearTimeout(next)
    next = setTimeout(look, isComposer(place) ? PAUSE_MS : OPENING_MS)
  }

  const listening = new AbortController()
  // Capturing, because some dialogs stop the propagation of these events.
  for (const action of ['focusin', 'focusout', 'click', 'input', 'change', 'cancel', 'keyup'])
    document.addEventListener(action, onAction, { signal: listening.signal, capture: true })
  onScopeDispose(() => {
    listening.abort()
    clearTimeout(next)
  })

  return { isEngaged: readonly(isEngaged), isCursorInComposer: () => isComposer(document.activeElement) }
}
