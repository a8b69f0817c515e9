import type { ObjectDirective } from 'vue'

const titles = new Map<HTMLElement, string | undefined>()
let observer: ResizeObserver | undefined

/** Whether text is cut off. Height only counts with a limit of lines: a tight line is slightly higher than its box. */
const isCutOff = (element: HTMLElement) =>
  element.scrollWidth > element.clientWidth ||
  (element.scrollHeight > element.clientHeight && getComputedStyle(element).webkitLineClamp !== 'none')

function check(element: HTMLElement) {
  // Hidden elements have no width to compare with.
  if (element.clientWidth === 0) return
  const title = titles.get(element) ?? element.textContent.trim()
  if (title && isCutOff(element)) element.title = title
  else element.removeAttribute('title')
}

function sharedObserver() {
  if (observer) return observer
  observer = new ResizeObserver((entries) => {
    for (const { target } of entries) check(target as HTMLElement)
  })
  // A font that loads late can make the text wider but not its box, so the observer doesn't notice.
  document.fonts?.addEventListener('loadingdone', () => titles.forEach((_title, element) => check(element)))
  return observer
}

/** `v-overflow-title` shows the text on hover while it is cut off. Its value replaces the element's own text. */
export const overflowTitle: ObjectDirective<HTMLElement, string | undefined> = {
  mounted(element, { value }) {
    titles.set(element, value)
    // The observer checks all new elements together in the next frame. A check here would force one layout for each.
    sharedObserver().observe(element)
  },
  updated(element, { value }) {
    titles.set(element, value)
    check(element)
  },
  unmounted(element) {
    sharedObserver().unobserve(element)
    titles.delete(element)
  },
}

declare module 'vue' {
  interface GlobalDirectives {
    vOverflowTitle: typeof overflowTitle
  }
}
