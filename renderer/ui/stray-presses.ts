import type { ObjectDirective } from 'vue'

/**
 * For a button whose next press does the opposite, or the same once more: a quick server answers between the two halves
 * of a double click.
 */
export const isSecondHalf = ({ detail: clicks }: MouseEvent): boolean => clicks > 1

/**
 * Drops what was meant for the step before: the second half of a double click, and an Enter that is still held down.
 * Neither may close, answer or buy what the user hasn't read yet.
 */
export const dropStrayPresses: ObjectDirective<HTMLElement> = {
  mounted(element) {
    /** Where the present series of clicks began. */
    let first: Element | undefined
    function onClick(event: MouseEvent) {
      const target = event.target as Element
      if (event.detail < 2) first = target.closest('button') ?? target
      else if (!first?.isConnected) {
        event.preventDefault()
        event.stopImmediatePropagation()
      }
    }
    function onKey(event: KeyboardEvent) {
      const writes = event.target instanceof HTMLTextAreaElement
      if (event.key === 'Enter' && event.repeat && !writes) event.preventDefault()
    }
    element.addEventListener('click', onClick, true)
    element.addEventListener('keydown', onKey)
  },
}
