import type { Directive } from 'vue'

/**
 * Focuses the control marked `autofocus` whenever its part of the page appears. The browser does this only when a page
 * or a dialog opens. If the user is moving along tabs by keyboard, the focus stays on the tab.
 */
export const focusFirst: Directive<HTMLElement> = {
  mounted(element) {
    if (document.activeElement?.matches('[role=tab]:focus-visible')) return
    const first = element.matches('[autofocus]') ? element : element.querySelector<HTMLElement>('[autofocus]')
    first?.focus()
  },
}
