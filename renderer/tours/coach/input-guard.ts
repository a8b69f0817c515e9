import { isTourEvent } from '../events'

// `pointerup` is needed, because a list picks the entry on which a press ends.
const PRESSES = [
  'pointerdown',
  'pointerup',
  'mousedown',
  'mouseup',
  'click',
  'dblclick',
  'auxclick',
  'contextmenu',
  'keyup',
]
const CONTROLS = 'button:not(:disabled), input:not(:disabled), [tabindex="0"]'

/** Returns whether a modal dialog is open. The browser then blocks everything else, so all input is for the dialog. */
const modalDialogOpen = () => document.querySelector('dialog:modal') !== null

function holdBack(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * Keeps the user's presses, keys and focus in the coach's card, while the tour itself operates the page. The elements
 * of `interactive` may have the focus, too, such as a list that the tour has opened.
 */
export function guardInput(card: HTMLElement, interactive: () => Element[], leave: () => void) {
  const inCard = ({ target }: Event) => target instanceof Node && card.contains(target)
  const mayPass = (event: Event) => isTourEvent(event) || modalDialogOpen()

  function onPress(event: Event) {
    if (mayPass(event)) return
    if (!inCard(event)) holdBack(event)
    // The card's buttons only need the click; the press would close the menu that the tour has just opened.
    else if (event.type.startsWith('pointer')) event.stopImmediatePropagation()
  }

  /** The card's control that had the focus last. It gets the focus back, so that keyboard users can press it again. */
  let lastFocused = card
  function takeFocus() {
    const place = lastFocused.isConnected && !lastFocused.matches(':disabled') ? lastFocused : card
    if (!modalDialogOpen() && !card.contains(document.activeElement)) place.focus({ preventScroll: true })
  }

  function onFocus(event: FocusEvent) {
    const target = event.target as HTMLElement
    if (inCard(event)) {
      lastFocused = target
      event.stopImmediatePropagation()
    } else if (!interactive().some((element) => element.contains(target))) {
      takeFocus()
    }
  }

  function onKey(event: KeyboardEvent) {
    if (mayPass(event)) return
    if (event.key === 'Escape') {
      holdBack(event)
      leave()
    } else if (event.key === 'Tab') {
      moveFocus(event)
    } else if (!inCard(event)) {
      holdBack(event)
    }
  }

  function moveFocus(event: KeyboardEvent) {
    const controls = [...card.querySelectorAll<HTMLElement>(CONTROLS)].filter(
      (control) => control.getClientRects().length > 0 && control.getAttribute('tabindex') !== '-1',
    )
    if (controls.length === 0) return
    event.preventDefault()
    const focused = controls.indexOf(document.activeElement as HTMLElement)
    const next = event.shiftKey ? (focused > 0 ? focused - 1 : controls.length - 1) : focused + 1
    controls[next % controls.length]!.focus()
  }

  // In the capture phase, input is blocked before the page's elements receive it.
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  for (const type of PRESSES) document.addEventListener(type, onPress, options)
  document.addEventListener('focusin', onFocus, options)
  document.addEventListener('keydown', onKey, options)
  return { takeFocus, stop: () => listening.abort() }
}
