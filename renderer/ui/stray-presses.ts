import type { ObjectDirective } from 'vue'

/**
 * Returns whether this is the second click of a double click. For buttons whose second press would undo or repeat the
 * first: a fast server may answer between the two clicks.
 */
export const isSecondHalf = ({ detail: clicks }: MouseEvent): boolean => clicks > 1

/**
 * Returns the control that a press uses, or null for text and empty places: two clicks still select a word. A checkbox and
 * its label count as one control, since a click on the label is repeated on the checkbox. A dialog is a control, too,
 * because a click beside it closes it.
 */
const controlOf = ({ target }: Event) =>
  (target as Element).closest('a, button, label, :not(label) > input, [role=option], dialog')

const closesNotice = (control?: Element | null) => control?.matches('.notice-banner .close') === true

/**
 * Drops the second half of a double click if it lands on another control than the first half. That control has appeared
 * under the pointer in between: pressing it could join, answer or buy what the user hasn't read. Returns a function that
 * ends this.
 */
export function dropStrayClicks(): () => void {
  const end = new AbortController()
  const { signal } = end
  /** The control that the first click of the current series pressed. Undefined if the page hasn't seen that press. */
  let first: Element | null | undefined
  let pressedAt = 0
  function onPress(event: MouseEvent) {
    const control = controlOf(event)
    // `first` is set at `mousedown`, because a menu closes before `click`, which its options therefore never get.
    if (event.type === 'mousedown') {
      // Clicks on a disabled control raise no `mousedown`, so `first` may be outdated. No double click takes this long.
      const isLate = event.timeStamp - pressedAt > 1000
      if (event.detail < 2 || first === undefined || isLate) first = control
      pressedAt = event.timeStamp
    }
    if (event.detail < 2 || control === first) return
    // Somebody who goes on clicking after the second click wants to close several notices, one with each click.
    if (event.detail > 2 && closesNotice(first) && closesNotice(control)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['mousedown', 'click', 'dblclick'] as const)
    document.addEventListener(type, onPress, { signal, capture: true })
  // On a Mac the page doesn't see the click that brings the window to the front, but the next click counts as the second.
  window.addEventListener('blur', () => (first = undefined), { signal })
  return () => end.abort()
}

/** Ignores an Enter that is still held down: it was meant for the previous step, and could answer or buy in this one. */
export const dropHeldEnter: ObjectDirective<HTMLElement> = {
  mounted(element) {
    element.addEventListener('keydown', (event) => {
      const writes = event.target instanceof HTMLTextAreaElement
      if (event.key === 'Enter' && event.repeat && !writes) event.preventDefault()
    })
  },
}
