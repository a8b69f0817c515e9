import type { Directive } from 'vue'

/**
 * Puts the focus into the control marked `autofocus` whenever its part of the page appears; the browser does that
 * only for a page or a dialog that opens. Who moves along the tabs by keyboard stays there.
 */
export const focusFirst: Directive<HTMLElement> = {
  mounted(element) {
    if (document.activeElement?.matches('[role=tab]:focus-visible')) return
    const first = element.matches('[autofocus]') ? element : element.querySelector<HTMLElement>('[autofocus]')
    first?.focus()
  },
}
