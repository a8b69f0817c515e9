import { onUnmounted } from 'vue'

/** The coach takes the focus from the page. Afterwards whoever was writing, or opened the tour by keyboard, goes on there. */
export function returnFocus() {
  const before = document.activeElement
  onUnmounted(() => before instanceof HTMLElement && before.focus({ preventScroll: true }))
}
