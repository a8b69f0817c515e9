import { onUnmounted } from 'vue'
import { keepFocusIn } from '../ui'

/** The coach takes the focus from the page. Afterwards whoever was writing, or opened the tour by keyboard, goes on there. */
export function returnFocus() {
  const before = document.activeElement
  onUnmounted(() => {
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    keepFocusIn()
  })
}
