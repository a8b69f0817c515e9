import { onUnmounted } from 'vue'
import { keepFocusIn } from '../ui'

/** Gives the focus back after the tour to the element that has it now. The coach takes the focus from the page. */
export function returnFocus() {
  const before = document.activeElement
  onUnmounted(() => {
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    keepFocusIn()
  })
}
